// What the sign-in screens, the program and the service have to agree on.

export const MIN_PASSWORD_LENGTH = 12;
export const MAX_PASSWORD_LENGTH = 1024;

/** Where the service listens, and the program looks for it, unless somebody says otherwise. */
export const LOCAL_SERVICE = Object.freeze({ host: '127.0.0.1', port: 27431 });

/** Whether a host, as `URL` spells it, can only ever be this computer. */
export function isLoopbackHost(hostname: string): boolean {
  return hostname === 'localhost' || hostname === '[::1]' || /^127(\.\d{1,3}){3}$/.test(hostname);
}
