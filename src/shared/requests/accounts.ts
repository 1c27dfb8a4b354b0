export type AccountRequests = Record<never, never>;
export type AccountEvents = Record<never, never>;
