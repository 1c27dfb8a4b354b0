/*
 * Checks how ordinary writes and a change of the whole library keep out of each other's way.
 * Writes are held open by hand and ended one at a time, and the story records when each begins and
 * ends, so its order shows what had to wait for what.
 */
import { expect, test } from 'vitest';
import { createRunningWrites, hurrySignal } from './running-writes.ts';

const LIBRARY_CHANGES = expect.objectContaining({ code: 'ELIBRARYMOVING' });

/** The story of some writes, in which each piece of work lasts until it is ended. */
function register() {
  const writes = createRunningWrites(() => {});
  const story: string[] = [];
  const ends = new Map<string, () => void>();
  // The work parks its resolver under its name and lasts until end() calls it.
  const lasting = (name: string) => async () => {
    story.push(`${name} begins`);
    await new Promise<void>((end) => ends.set(name, end));
    story.push(`${name} ends`);
  };
  const end = async (name: string) => {
    ends.get(name)?.();
    // Lets the promise callbacks run, so that the next work has begun and parked its resolver
    // before it is ended in turn; ending a name too early does nothing, and that work would then
    // hang.
    await new Promise(setImmediate);
  };
  return { ...writes, story, lasting, end };
}

test('a change of the library waits for the writes under way, parts included, and new ones wait or are refused', async () => {
  const { asWrite, withoutWrites, story, lasting, end } = register();
  const approval = asWrite('approval', async () => {
    // The part begins only after the change is already waiting, yet it must run, since the
    // approval that the change waits for cannot end without it.
    await lasting('member')();
    await asWrite('a part', lasting('part'));
  });
  const change = withoutWrites(lasting('change'));
  await expect(asWrite('save', lasting('save'))).rejects.toEqual(LIBRARY_CHANGES);
  // A patient write waits for the change to end, where the impatient save is refused at once.
  const draft = asWrite('draft', lasting('draft'), { patient: true });
  for (const name of ['member', 'part', 'change', 'draft']) await end(name);
  await Promise.all([approval, change, draft]);
  expect(story).toEqual(['member', 'part', 'change', 'draft'].flatMap((name) => [`${name} begins`, `${name} ends`]));
});

test('the steps of the change itself may write; what it leaves running afterwards may not during the next', async () => {
  const { asWrite, withoutWrites, lasting, end } = register();
  let later = () => Promise.resolve('');
  await withoutWrites(async () => {
    expect(await asWrite('rescue', () => 'rescued')).toBe('rescued');
    // The write is chained inside the first change but held back until later() is called, when the
    // second change is running; having begun in a change must not let it through then.
    const { promise, resolve } = Promise.withResolvers<void>();
    const written = promise.then(() => asWrite('straggler', () => 'written'));
    later = () => {
      resolve();
      return written;
    };
  });
  const next = withoutWrites(lasting('next'));
  await new Promise(setImmediate);
  await expect(later()).rejects.toEqual(LIBRARY_CHANGES);
  await end('next');
  await next;
});

test('whoever waits can stop waiting, and then writing goes on', async () => {
  const { asWrite, withoutWrites, story, lasting, end } = register();
  const build = asWrite('build', lasting('build'));
  const stopper = new AbortController();
  const change = withoutWrites(lasting('change'), stopper.signal);
  stopper.abort(new Error('called off'));
  await expect(change).rejects.toThrow('called off');
  // The build is still running here, so the save is accepted because the waiting ended, not
  // because the build did.
  expect(await asWrite('save', () => 'saved')).toBe('saved');
  await end('build');
  await build;
  expect(story).toEqual(['build begins', 'build ends']);
});

test('a question that a write could do without ends as soon as somebody waits', async () => {
  const { asWrite, finishWrites } = register();
  const finalized = asWrite('finalize', async () => {
    const isHurried = () => hurrySignal()?.aborted;
    const before = isHurried();
    // The work ends only through this abort, so finishWrites would wait for ever if it did not
    // raise the signal.
    await new Promise((resolve) => hurrySignal()?.addEventListener('abort', resolve));
    return [before, isHurried()];
  });
  await finishWrites();
  expect(await finalized).toEqual([false, true]);
  // Writes stay refused after finishWrites has resolved.
  await expect(asWrite('save', () => {})).rejects.toEqual(LIBRARY_CHANGES);
});
