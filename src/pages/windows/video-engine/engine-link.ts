// A hidden page's only way out: the routes that the engine has opened it with.

import { errorMessage } from '../../../shared/errors.ts';
import { type EngineAnswers, PAGE_KEY } from '../../../shared/video-engine.ts';

type Query = Record<string, string | number>;

export type EngineLink = ReturnType<typeof linkToEngine>;

/** A worker has an address of its own, so it is given its page's key. */
export function linkToEngine(key = new URLSearchParams(location.search).get(PAGE_KEY) ?? '') {
  function addressOf(path: string, query: Query = {}): string {
    const pairs = Object.entries({ ...query, [PAGE_KEY]: key }).map(([name, value]) => [name, String(value)]);
    return `${path}?${new URLSearchParams(pairs)}`;
  }

  /** Null when the engine has no more work for this page. */
  async function get(route: string): Promise<Response | null> {
    const answer = await fetch(addressOf(`/api/${route}`));
    if (answer.status === 410) return null;
    if (!answer.ok) throw new Error(`${route} ${answer.status}`);
    return answer;
  }

  async function ask<Route extends keyof EngineAnswers>(route: Route): Promise<EngineAnswers[Route]> {
    const answer = await get(route);
    if (!answer) throw new Error('closed');
    return answer.json();
  }

  /** As a Blob, which crosses to the engine twice as fast as an array. */
  async function post(route: string, query: Query = {}, body: BlobPart = ''): Promise<void> {
    const answer = await fetch(addressOf(`/api/${route}`, query), { method: 'POST', body: new Blob([body]) });
    if (!answer.ok) throw new Error(`${route} ${answer.status}`);
  }

  const tell = (route: string, record: object) => post(route, {}, JSON.stringify(record));
  const tellFailure = (route: string, error: unknown) => tell(route, { error: errorMessage(error).slice(0, 300) });

  return { key, mediaUrl: addressOf('/media'), get, ask, post, tell, tellFailure };
}
