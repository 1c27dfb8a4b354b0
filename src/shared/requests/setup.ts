// What the setup window asks about the three permissions of macOS.

/** "granted", "denied", "not-determined", or another word of the system's. */
type Status = { ok: true; status: string };

export interface SetupRequests {
  'engage-screen-capture-permission': { args: []; reply: { ok: true } };
  'check-screen-recording-status': { args: []; reply: Status };
  'engage-accessibility-permission': { args: []; reply: { ok: true } };
  'check-accessibility-status': { args: []; reply: Status };
  'engage-apple-events-permission': { args: []; reply: Status & { granted: boolean } };
  'check-apple-events-status': { args: []; reply: Status };
  'continue-to-app': { args: []; reply: undefined };
  /** The program ends instead of answering. */
  'relaunch-app': { args: []; reply: undefined };
}
