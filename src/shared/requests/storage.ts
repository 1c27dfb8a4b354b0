export type StorageRequests = Record<never, never>;
export type StorageEvents = Record<never, never>;
