import { expect, test, vi } from 'vitest';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { createArrivalsOwner } from './arrivals-owner.ts';

test('an account has one key on every computer, another in every library, and a computer keeps its own', async () => {
  const stateDir = tempFolder();
  const [here, there] = [stateDir, tempFolder()].map((folder) =>
    createArrivalsOwner({ stateDir: folder, onOtherUser() {} }),
  );
  const [device] = here?.keys('plant') ?? [];
  for (const owner of [here, there]) owner?.noteAuth({ user_id: 'ada', display_name: 'Ada' });

  expect(here?.keys('plant')).toEqual([there?.keys('plant')[0], device]);
  expect(new Set([here?.keys('plant'), here?.keys('lab'), here?.legacyKeys()].flat()).size).toBe(6);
  await expect.poll(() => createArrivalsOwner({ stateDir, onOtherUser() {} }).name()).toBe('Ada');
  expect(createArrivalsOwner({ stateDir, onOtherUser() {} }).keys('plant')).toEqual(here?.keys('plant'));
  here?.noteSignedOut();
  expect([here?.keys('plant'), here?.name()]).toEqual([[device], '']);
});

test('a name stays through an answer that has none, but is never lent to the next user', () => {
  const onOtherUser = vi.fn();
  const owner = createArrivalsOwner({ stateDir: tempFolder(), onOtherUser });
  owner.noteAuth({ user_id: 'ada', display_name: 'Ada' });
  owner.noteAuth({ user_id: 'ada', display_name: null });
  expect([owner.name(), onOtherUser.mock.calls.length]).toEqual(['Ada', 0]);
  owner.noteAuth({ user_id: 'bo', display_name: null });
  expect([owner.name(), onOtherUser.mock.calls.length]).toEqual(['', 1]);
});
