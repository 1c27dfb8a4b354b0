/*
 * Sends requests from an app window through the IPC guard and the write guard to a handler that
 * echoes its payload, so a reply shows either the refusal or what the guard made of the payload.
 * The fakes set the role, the draft state and the library facts. With them the tests check which
 * role may do which write, which flags and marks are rewritten, that a failing dependency refuses
 * the write, and which writes go to review.
 */
import { describe, expect, test } from 'vitest';
import { capabilitiesOf } from '../../../test/support/capabilities.ts';
import { gateRig } from '../../../test/support/gate-rig.ts';
import type { GovernedPosition, LibraryEntry } from '../../shared/capabilities.ts';
import { fieldsOf } from '../../shared/plain.ts';
import type { GateDeps } from './gate.ts';
import { createIpcGuard } from './ipc-guard.ts';
import { withWriteGuard } from './write-guard.ts';
import { type DraftBinding, type DraftState, draftBindingHolds, draftBindingOf, reviewMarkOf } from './write-marks.ts';
import type { LaneFacts } from './write-route.ts';
import { WRITES } from './write-rules.ts';

const PATH = '/library/a.ostrel';
const actingAs = (
  position: GovernedPosition,
  state: DraftState = 'established',
  held?: boolean,
): Partial<GateDeps> => ({
  getCapabilities: () => capabilitiesOf(position),
  // The slug is ignored, so every SOP is in the same state at the same path. A test that cares
  // which field was read brings its own `draftState`.
  draftState: async () => ({ state, path: PATH, held }),
});

/** Sends one request through the guard, to a handler that answers with the payload it got. */
async function send(given: Partial<GateDeps>, channel: string, payload: unknown = {}) {
  const { desktop, deps, gate, windowOf, from } = gateRig(given);
  const guard = createIpcGuard(desktop.messages, gate.windows, deps.log);
  // Without a third argument the guard makes its own register of running writes, in which no
  // change of the library is under way, so nothing here is refused as `library-moving`.
  withWriteGuard(guard.guardedHandle, deps)(channel, (_, got) => ({ got }));
  return fieldsOf(await from(windowOf('app').page).ask(channel, payload));
}

/**
 * The payload is empty, so `document-merge-content` has no `mode` and is judged by the draft state
 * instead of needing `replaceTip` outright.
 */
async function allowedTo(given: Partial<GateDeps>): Promise<string[]> {
  const channels = Object.keys(WRITES).sort();
  const replies = await Promise.all(channels.map((channel) => send(given, channel)));
  // `Promise.all` keeps the order of its input, so the reply at an index belongs to the channel at
  // the same index.
  return channels.filter((_, at) => replies[at]?.refused !== true);
}

describe('roles', () => {
  test('a reader changes nothing', async () => {
    expect(await allowedTo(actingAs('reader'))).toEqual(['document-finalize-version', 'dup-explain']);
    // Finalising needs only `read` while the SOP is established, but `publish` once it is a draft,
    // so it drops out of the list here.
    expect(await allowedTo(actingAs('reader', 'draft'))).toEqual(['dup-explain']);
  });

  test('a contributor adds and proposes, but touches nothing that is published', async () => {
    const allowed = await allowedTo(actingAs('contributor'));
    // The channels filtered out all need `createSop`, just as `folder-create` does, so listing
    // them would show nothing more about the role.
    expect(allowed.filter((channel) => !/^(arrivals|capture|video-import)-/.test(channel))).toEqual([
      'document-commit-version',
      'document-create-blank',
      'document-discard-blank',
      'document-finalize-version',
      'dup-explain',
      'folder-create',
      'process-save',
    ]);
  });

  test.each(['editor', 'admin', 'owner'] as const)('an %s may do every write', async (position) => {
    expect(await allowedTo(actingAs(position))).toEqual(Object.keys(WRITES).sort());
  });

  // `toEdit` asks for `newVersion` only when the state is `draft`. The other three states need
  // `replaceTip`, so a state that could not be determined counts as published.
  test.each(['established', 'live-draft', 'unknown'] as const)(
    'a contributor cannot save an SOP that is %s',
    async (state) => {
      expect(await send(actingAs('contributor', state), 'document-save', { slug: 'a' })).toEqual({
        ok: false,
        refused: true,
        code: 'replaceTip',
        error: 'Your role in this library doesn’t let you change the published SOP.',
        channel: 'document-save',
        action: 'replaceTip',
        position: 'contributor',
      });
    },
  );

  test.each([
    ['document-save', 'slug'],
    ['document-merge-content', 'targetId'],
    ['document-finalize-version', 'token'],
  ])('%s is judged by the SOP in its "%s"', async (channel, field) => {
    const asked: unknown[] = [];
    // `push` returns the new length, so one expression records the slug and fills the path. The
    // exact list expected below also proves that the state is read once per request.
    const draftState = async (slug: unknown): Promise<DraftBinding> => ({
      state: 'draft',
      path: String(asked.push(slug)),
    });
    // The computed key comes last and overrides its namesake, so `this` stands in the expected
    // field alone and reading either of the others would record `other`.
    await send({ draftState }, channel, { slug: 'other', targetId: 'other', token: 'other', [field]: 'this' });
    expect(asked).toEqual(['this']);
  });

  // The draft state alone would let a contributor in, but `replace` selects `replaceTip` before
  // any state is read.
  test('replacing a draft’s content is no right of a contributor', async () => {
    expect((await send(actingAs('contributor', 'draft'), 'document-merge-content', { mode: 'replace' })).code).toBe(
      'replaceTip',
    );
  });
});

describe('what the handler gets', () => {
  test.each<[GovernedPosition, DraftState, string, object, object]>([
    ['contributor', 'draft', 'document-save', { finalize: true, basedOn: 't1' }, { finalize: false, basedOn: 't1' }],
    ['editor', 'draft', 'document-save', { finalize: true }, { finalize: true }],
    ['contributor', 'established', 'document-commit-version', { asProposal: false }, { asProposal: true }],
    ['editor', 'established', 'document-commit-version', { asProposal: true }, { asProposal: false }],
    ['contributor', 'established', 'arrivals-admit', { finalize: true }, { finalize: false }],
    ['reader', 'established', 'document-finalize-version', { aiChangelog: true }, { aiChangelog: false }],
  ])('%s, %s: %s %j becomes %j', async (position, state, channel, payload, expected) => {
    // A partial match, because the payload also carries the draft binding wherever the rule has
    // read a draft state.
    expect((await send(actingAs(position, state), channel, payload)).got).toMatchObject(expected);
  });

  test('marks that the page forged are replaced by the guard’s own, or by none', async () => {
    const forged = { __draft: { state: 'draft', path: '/elsewhere' }, __route: { route: 'review' }, name: 'x' };
    const { got } = await send(actingAs('editor'), 'document-save', forged);
    expect([draftBindingOf(got), reviewMarkOf(got)]).toEqual([{ state: 'established', path: PATH, held: false }, null]);
    // The rule for `folder-create` has a fixed action and reads no draft state, so both forged
    // keys are dropped and no binding takes their place.
    expect((await send(actingAs('editor'), 'folder-create', forged)).got).toEqual({ name: 'x' });
  });

  test('a payload that is no record passes as it is', async () => {
    expect((await send(actingAs('contributor'), 'document-discard-blank', 'id')).got).toBe('id');
  });

  test('the right to a draft holds only for the package it was granted for', () => {
    expect(draftBindingHolds({ state: 'draft', path: PATH }, PATH)).toBe(true);
    expect(draftBindingHolds({ state: 'draft', path: PATH }, '/library/b.ostrel')).toBe(false);
    // A draft binding without a path matches nothing, not even another null.
    expect(draftBindingHolds({ state: 'draft', path: null }, null)).toBe(false);
    expect(draftBindingHolds({ state: 'established', path: PATH }, '/library/b.ostrel')).toBe(true);
  });
});

// The first two fail while the role is judged, `route` only after the role has been granted. All
// three run inside `orUndecided`, which turns the error into a refusal.
test.each(['getCapabilities', 'draftState', 'route'])('when %s fails, nothing is written', async (dependency) => {
  const broken = () => {
    throw new Error('broken');
  };
  expect(await send({ [dependency]: broken }, 'document-save')).toMatchObject({
    code: 'undecided',
    error: 'Ostrel couldn’t confirm your access to this library, so nothing was changed.',
  });
});

test('`decide` answers as the guard would, for a handler that checks for itself', async () => {
  expect(await gateRig(actingAs('contributor', 'draft')).gate.decide('document-save', { slug: 'a' })).toBeNull();
  expect(await gateRig(actingAs('contributor')).gate.decide('document-save', { slug: 'a' })).toMatchObject({
    code: 'replaceTip',
  });
});

describe('with review switched on', () => {
  const entry = (orgId: string, linked = false): LibraryEntry => ({
    id: 'library',
    name: null,
    mode: null,
    role: null,
    org: { id: orgId, name: null, role: null },
    linked,
  });
  // `own` is personal because its organisation is the user's and it is not linked. `linked`,
  // `team` and `foreign` count as shared, and `registered` without an entry leaves the lane
  // unknown.
  const LIBRARIES: Record<string, Partial<LaneFacts>> = {
    own: { entry: entry('me') },
    linked: { entry: entry('me', true) },
    team: { entry: entry('acme') },
    foreign: { registration: 'elsewhere' },
    unsettled: { registration: 'registered' },
  };

  // `document-commit-version` goes to review even for a draft, because its rule reads no draft
  // state. `document-update-changelog` is an edit that its handler cannot hold, hence
  // `review-only`, while deleting is no edit and goes direct.
  test.each<[string, string, DraftState | 'held', string]>([
    ['own', 'document-save', 'established', 'direct'],
    ['linked', 'document-save', 'established', 'review'],
    ['foreign', 'document-save', 'live-draft', 'review'],
    ['team', 'document-save', 'draft', 'direct'],
    ['team', 'document-save', 'held', 'direct'],
    ['team', 'document-commit-version', 'draft', 'review'],
    ['team', 'document-update-changelog', 'established', 'review-only'],
    ['team', 'document-finalize-version', 'established', 'direct'],
    ['team', 'document-delete', 'established', 'direct'],
    ['unsettled', 'folder-create', 'established', 'lane-unknown'],
    ['unsettled', 'dup-explain', 'established', 'direct'],
  ])('%s library: %s of %s goes %s', async (name, channel, state, outcome) => {
    const library = { entry: null, registration: null, userId: 'me', ...LIBRARIES[name] };
    const editor = state === 'held' ? actingAs('editor', 'unknown', true) : actingAs('editor', state);
    const { code, got } = await send({ ...editor, route: () => ({ policy: 'two-lane', library }) }, channel);
    // A refusal has a code, a write held for review has a mark, and a direct write has neither.
    expect(code ?? reviewMarkOf(got)?.route ?? 'direct').toBe(outcome);
  });
});
