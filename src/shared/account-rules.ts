// What the sign-in screens, the program and the service have to agree on.

export const MIN_PASSWORD_LENGTH = 12;
export const MAX_PASSWORD_LENGTH = 1024;

/** Where the service listens, and the program looks for it, unless somebody says otherwise. */
export const LOCAL_SERVICE = Object.freeze({ host: '127.0.0.1', port: 27431 });

/** This computer, as `URL` spells it. Plain http is safe with these, because no proxy is ever asked for them. */
export const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]'];

export const isLoopbackHost = (hostname: string): boolean => LOOPBACK_HOSTS.includes(hostname);
