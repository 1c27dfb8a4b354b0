export type LibraryRequests = Record<never, never>;
export type LibraryEvents = Record<never, never>;
