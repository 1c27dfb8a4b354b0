// The browser cannot learn new schemes, so it knows "ostrel://frame/a.png" as
// "http://frame.ostrel.localhost/a.png". The main process only ever sees the first form.

const BROWSER_SCHEMES = new Set(['http', 'https', 'ws', 'wss', 'ftp', 'file', 'chrome', 'chrome-error', 'devtools']);

/** The address under which a page can load a URL of the program's own schemes. Any other URL stays as it is. */
export function loadableUrl(url: string): string {
  const [, scheme, host, rest = ''] = /^([a-z][a-z0-9-]*):\/\/([a-z0-9-]+)([/?#].*)?$/s.exec(url) ?? [];
  return scheme && !BROWSER_SCHEMES.has(scheme) ? `http://${host}.${scheme}.localhost${rest}` : url;
}

/** The way back from `loadableUrl`. */
export function programUrl(url: string): string {
  const [, host, scheme, rest = ''] =
    /^http:\/\/([a-z0-9-]+)\.([a-z][a-z0-9-]*)\.localhost([/?#].*)?$/s.exec(url) ?? [];
  return scheme && !BROWSER_SCHEMES.has(scheme) ? `${scheme}://${host}${rest}` : url;
}
