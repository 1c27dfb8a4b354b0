// The frame of the service's few web pages: plain text under one small style, without script.

import type { Answer } from './call.ts';

const STYLE = `
  :root { color-scheme: light dark; font: 16px/1.55 system-ui, sans-serif }
  body { max-width: 46rem; margin: 3rem auto; padding: 0 1.25rem }
  h2 { margin-top: 2rem; font-size: 1.15rem }
  pre { margin: 0.25rem 0 1rem; padding: 0.6rem 0.8rem; border-radius: 6px; background: #8882; white-space: pre-wrap }
  p:has(+ pre) { margin-bottom: 0 }`;

export const escaped = (text: string): string => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** Every text in `html` must have been through `escaped`. */
export function webPage(title: string, html: string): Answer {
  const head = `<meta charset="utf-8"><meta name="viewport" content="width=device-width"><style>${STYLE}</style>`;
  const heading = escaped(title);
  return {
    status: 200,
    body: `<!doctype html><html lang="en">${head}<title>${heading}</title><h1>${heading}</h1>${html}`,
  };
}
