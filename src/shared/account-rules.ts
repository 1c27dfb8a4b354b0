// What the sign-in screens, the program and the service have to agree on.

export const MIN_PASSWORD_LENGTH = 12;
export const MAX_PASSWORD_LENGTH = 1024;

/** Where the service listens, and the program looks for it, unless somebody says otherwise. */
export const LOCAL_SERVICE = Object.freeze({ host: '127.0.0.1', port: 27431 });

/** This computer, as `URL` spells it. Plain http is safe with these, because no proxy is ever asked for them. */
export const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]'];

export const isLoopbackHost = (hostname: string): boolean => LOOPBACK_HOSTS.includes(hostname);

/** Typed by whoever removes a personal library from their account. */
export const CONFIRM_WORD = 'Remove';
/** Folder proofs in one request about one library, and libraries in one request that sets their proofs. */
export const MAX_PROOFS = 4;
export const MAX_PROOF_BATCH = 50;

/** The only bare paths that a page may have opened: they are the service's, whose address the pages don't know. */
export const ORG_PAGE = '/org';
export const BOARD_PAGE = '/requests';
export const AGREEMENT_PAGE = '/eula';
export const SERVICE_PAGES = Object.freeze([ORG_PAGE, BOARD_PAGE, AGREEMENT_PAGE]);
