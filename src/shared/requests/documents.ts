export type DocumentRequests = Record<never, never>;
export type DocumentEvents = Record<never, never>;
