export interface ShellRequests {
  'get-app-version': { args: []; reply: unknown };
}

export interface ShellEvents {
  'confirm-quit-unsaved': undefined;
}
