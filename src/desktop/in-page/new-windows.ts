// A page never gets a new window. The wish is passed to the program, and the browser does not hear of it.

const OPEN_WISHED = 'desktop-open-wished';

/** Runs in the page's own world, where `open` lives. */
export function replaceOpen(): void {
  window.open = (url = 'about:blank') => {
    dispatchEvent(new CustomEvent(OPEN_WISHED, { detail: String(url) }));
    return null;
  };
}

export function onOpenWished(wished: (url: string) => void): void {
  addEventListener(OPEN_WISHED, (event) => {
    const url = event instanceof CustomEvent ? URL.parse(String(event.detail), document.baseURI) : null;
    if (url) wished(url.href);
  });
}

/** The address of the link that this click would open in a new window. */
export function newWindowLink(click: MouseEvent): string | null {
  const link = click.composedPath().find((node) => node instanceof HTMLAnchorElement);
  if (!link?.href || click.button > 1) return null;
  const byHand = click.button === 1 || click.ctrlKey || click.metaKey || click.shiftKey;
  return byHand || link.target === '_blank' ? link.href : null;
}
