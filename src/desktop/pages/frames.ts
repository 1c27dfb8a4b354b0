// Keeps track of a page's frames and of the script contexts in them, so that each message names its sender.

import { setMaxListeners } from 'node:events';
import { programUrl } from '../../shared/page-address.ts';
import type { Target } from '../browser/targets.ts';
import type { Frame } from '../desktop.ts';

export interface Context {
  uniqueId: string;
  frameId: string;
  /** The page's own world, as against the one kept apart for the runtime's guards and menus. */
  isPages: boolean;
  /** Aborted when the document is gone. */
  life: AbortSignal;
}

export interface Frames {
  context(id: number): Context | undefined;
  topContext(isPages: boolean): Context | undefined;
  /** The frame as it is at this moment. */
  frame(frameId: string | undefined): Frame | null;
}

export const RUNTIME_WORLD = 'desktop';

export function trackFrames(target: Target): Frames {
  const { session } = target;
  const frames = new Map<string, { url: string | null; parentId?: string }>();
  const contexts = new Map<number, Context & { end(): void }>();

  function drop(id: number): void {
    contexts.get(id)?.end();
    contexts.delete(id);
  }
  const dropAll = () => [...contexts.keys()].forEach(drop);

  session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
    frames.set(frameId, { url: null, parentId: parentFrameId });
  });
  session.on('Page.frameNavigated', ({ frame: { id, url, urlFragment = '', parentId } }) => {
    frames.set(id, { url: programUrl(url + urlFragment), parentId });
  });
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    const known = frames.get(frameId);
    if (known) known.url = programUrl(url);
  });
  session.on('Page.frameDetached', ({ frameId }) => frames.delete(frameId));
  session.on('Runtime.executionContextCreated', ({ context: { id, uniqueId, name, auxData } }) => {
    const isPages = auxData?.isDefault === true;
    if (!isPages && name !== RUNTIME_WORLD) return;
    const life = new AbortController();
    setMaxListeners(0, life.signal);
    contexts.set(id, { uniqueId, isPages, frameId: auxData?.frameId, life: life.signal, end: () => life.abort() });
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => drop(executionContextId));
  session.on('Runtime.executionContextsCleared', dropAll);
  target.on('crashed', dropAll);
  target.on('closed', dropAll);

  function frame(frameId: string | undefined): Frame | null {
    const known = frames.get(frameId ?? '');
    if (!known) return null;
    // Only the top frame may look like one, even when we have lost sight of a parent.
    const parent = frameId === target.id ? null : (frame(known.parentId) ?? { url: null, parent: null });
    return { url: known.url, parent };
  }

  return {
    frame,
    context: (id) => contexts.get(id),
    topContext: (isPages) => contexts.values().find((it) => it.frameId === target.id && it.isPages === isPages),
  };
}
