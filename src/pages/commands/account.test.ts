/*
 * Runs the account commands against a fake main process, and looks at the gate, the stores and the
 * recorded requests afterwards. `main.answer` swaps a reply, `main.hold` keeps one back until it
 * is released, and a focus event sets off a new check of the sign-in. Much turns on order: a late
 * answer must not undo a newer state, and work left open behind the sign-in form must stay with
 * whoever began it. `gate()` is null when the user may go on.
 */
import { describe, expect, test } from 'vitest';
import { EMAIL } from '../../../test/support/pages/fake-device.ts';
import { createFakeMain } from '../../../test/support/pages/fake-main.ts';
import { startedApp } from '../../../test/support/pages/started-app.ts';
import { silenceConsole } from '../../../test/support/silence-console.ts';
import { failure } from '../../shared/reply.ts';
import type { NewSopReply } from '../../shared/requests/capture.ts';
import { changeForm } from '../rules/process/process-edit.ts';
import type { Answer } from '../ui/question.ts';
import { acceptTerms, signOut, signOutEverywhere } from './account.ts';
import { submitNewDraft } from './capture/build.ts';
import { draftOfNotes, openDraft } from './capture/staging.ts';
import { quitWithUnsaved } from './leave.ts';
import { openSop, selectSop } from './open.ts';
import { newProcess } from './process/open.ts';
import { postSignInLoad } from './startup.ts';

/**
 * A check that found no service still counts as signed in. `takeAuthCheck` then keeps the user
 * already in the session, or else takes `lastKnown`; with null there, the session has nobody's
 * name.
 */
const OFFLINE = {
  authenticated: true,
  state: 'offline_cached',
  offline: true,
  offline_reason: 'network',
  lastKnown: null,
} as const;

test.each([
  ['signs as the person who is known', true, ['Ines Duarte', 'Ines Duarte']],
  ['has no name to put over an author’s while nobody is', false, ['Author', '']],
])('a start without the service %s', async (_name, isKnown, names) => {
  const main = createFakeMain();
  // With an account, author and signer are the same name. With null the author falls back to the
  // word 'Author', while the signer stays empty.
  main.answer('auth-check', () => ({ ...OFFLINE, lastKnown: isKnown ? main.device.account : null }));
  const { app, gate } = await startedApp(main);
  expect([gate(), app.profile().author, app.signer()]).toEqual([null, ...names]);
});

describe('coming back to the window', () => {
  test('asks for a sign-in that ended elsewhere, and keeps what is open', async () => {
    const { app, main, gate, windowEvent } = await startedApp();
    await selectSop(app, 'printer');
    main.device.signedIn = false;
    await windowEvent('focus');
    expect(gate()).toBe('sign-in');
    // `sessionEnded` reads the user's address before the session drops the user, so the form still
    // knows it.
    expect(app.stores.session.get()).toMatchObject({ user: null, signInEmail: main.device.account.email });
    expect(app.stillOpen('printer')).toBe(true);
  });

  // The first case is an answer without a name, so the known user must win over its null
  // `lastKnown`. In the second the request rejects, which `refreshAuth` turns into null and leaves
  // the session alone.
  test.each([
    ['the service is out of reach', () => OFFLINE],
    ['the check fails', () => Promise.reject(new Error('No reply'))],
  ])('keeps the profile when %s', async (_name, answer) => {
    const { app, main, gate, windowEvent } = await startedApp();
    main.answer('auth-check', answer);
    await windowEvent('focus');
    expect(gate()).toBeNull();
    expect(app.profile()).toEqual({ author: 'Ines Duarte', department: 'Laboratory' });
  });

  test('checks at most once a second', async () => {
    const { main, clock, windowEvent } = await startedApp();
    // Focus comes at 0, 999 and 1000 ms. The second is too early, so the start's own check and two
    // from the window make three.
    for (const pause of [999, 1, 0]) {
      await windowEvent('focus');
      await clock.advance(pause);
    }
    expect(main.calls('auth-check')).toHaveLength(1 + 2);
  });
});

describe('signing out', () => {
  test('forgets the user and the library, and a late check does not bring them back', async () => {
    const { app, main, gate, settle, windowEvent } = await startedApp();
    // The check is sent before the sign-out and answered after it. `showSignIn` has by then begun
    // a newer 'account' run, so `isLatest` is false and the answer is dropped.
    const checks = main.hold('auth-check');
    await windowEvent('focus');
    await signOut(app);
    (await checks.next()).release();
    await settle();
    expect(gate()).toBe('sign-in');
    expect(app.profile().author).toBe('Author');
    expect(app.stores.library.get().listing).toBeNull();
  });

  test('is not shown as done when the request fails', async () => {
    const { app, main, gate } = await startedApp();
    // The rejection comes out of `end` before `showSignIn` and `forgetWork` run, so the app stays
    // as it was and a toast tells of it.
    main.answer('auth-logout', () => Promise.reject(new Error('No reply')));
    await signOut(app);
    expect(gate()).toBeNull();
    expect(app.stores.dialogs.get().toast.message).toMatch(/Couldn’t sign you out/);
  });

  test('everywhere tells its failure on the sign-in form', async () => {
    const { app, main, gate } = await startedApp();
    // Unlike in `signOut`, a failure does not stop the way out: its text becomes the notice on the
    // form.
    main.answer('auth-sign-out-everywhere', () => failure('Other devices may still be signed in.'));
    await signOutEverywhere(app);
    expect(gate()).toBe('sign-in');
    expect(app.stores.session.get().signInNotice).toBe('Other devices may still be signed in.');
  });
});

describe('an edit that is not saved when the sign-in ends', () => {
  // Leaves the printer SOP with an edit that could not be saved, behind the sign-in form, an hour
  // after the sign-in ended. The returned helpers bring somebody back and answer the question that
  // may follow.
  async function signedOutWhileTyping() {
    const rig = await startedApp();
    const { app, main, clock, settle } = rig;
    const { openSop: editor, dialogs } = app.stores;
    await openSop(app, 'printer');
    // Saves are refused until `mend` takes this answer back. The refusal speaks of a role, which
    // would mislead somebody who is merely signed out.
    const mend = main.answer('document-save', () => failure('Your role doesn’t let you.'));
    app.editor.operations(editor.get().openNo).patchDoc({ overview: 'Half a sentence' }, true);
    main.device.signedIn = false;
    main.emit('auth-required', {});
    await clock.advance(3_600_000);

    return {
      ...rig,
      overview: () => editor.get().activeDoc?.overview,
      toast: () => dialogs.get().toast.message,
      async signIn(id: string) {
        mend();
        Object.assign(main.device, { signedIn: true, account: { ...main.device.account, id } });
        // Not awaited: where a question comes up, the load cannot end before the test has answered
        // it.
        void postSignInLoad(app);
        await clock.advance(1000);
      },
      async answer(given: Answer) {
        const [question] = dialogs.get().questions;
        question?.answer(given);
        await settle();
        return question?.request.description;
      },
    };
  }

  test('is saved when the same person is back, however late, and nothing is said of a role meanwhile', async () => {
    const { app, main, toast, signIn, answer, overview, settle } = await signedOutWhileTyping();
    expect(toast()).toBe('');
    void quitWithUnsaved(app);
    await settle();
    expect(await answer('cancel')).toMatch(/^You are signed out\. Sign in again/);
    await signIn('ines');
    expect([app.stores.openSop.get().docStatus, overview()]).toEqual(['saved', 'Half a sentence']);
    expect(main.calls('document-save').at(-1)?.[0].data.overview).toBe('Half a sentence');
    expect(toast()).toBe('Your changes are saved now.');
  });

  test('is neither shown to somebody else nor saved by them, and waits for its owner', async () => {
    const { app, main, gate, signIn, answer, overview } = await signedOutWhileTyping();
    const savesBefore = main.calls('document-save').length;
    await signIn('bo');
    // The gate is read before the answer is given, so the form is shown to cover the work while
    // the question is open. Leaving the work to its owner then logs the newcomer out again.
    expect([gate(), await answer('cancel')]).toEqual(['sign-in', expect.stringContaining(EMAIL)]);
    expect([gate(), main.device.signedIn, overview()]).toEqual(['sign-in', false, 'Half a sentence']);
    expect(main.calls('document-save')).toHaveLength(savesBefore);
    await signIn('ines');
    expect([gate(), overview(), app.stores.openSop.get().docStatus]).toEqual([null, 'Half a sentence', 'saved']);
  });

  test('waits for its owner also when the service is lost right after a sign-in', async () => {
    const { app, main, gate, signIn, answer, overview } = await signedOutWhileTyping();
    // Offline and without `lastKnown` there is no id to compare, so `isLastUser` goes by the
    // address given at sign-in.
    main.answer('auth-check', () => OFFLINE);
    app.stores.session.rememberEmail('bo@example.com');
    await signIn('bo');
    expect([gate(), await answer('cancel'), gate()]).toEqual(['sign-in', expect.stringContaining(EMAIL), 'sign-in']);
    // A leading blank and capitals must not make the owner a stranger: the comparison trims and
    // lowers the case.
    app.stores.session.rememberEmail(` ${EMAIL.toUpperCase()}`);
    await signIn('ines');
    expect([gate(), overview()]).toEqual([null, 'Half a sentence']);
  });

  test('goes when somebody else says so', async () => {
    const { app, gate, signIn, answer } = await signedOutWhileTyping();
    await signIn('bo');
    // The open SOP and the reader's entries are forgotten, and the load then goes on to fetch a
    // library for the newcomer.
    await answer('confirm');
    expect([gate(), app.stores.openSop.get().activeId, app.stores.reader.get().nav.entries]).toEqual([null, null, []]);
    expect(app.stores.library.get().listing).not.toBeNull();
  });
});

test('signing out asks about chosen files, and keeps what was typed for nobody else', async () => {
  const { app, main, settle, gate } = await startedApp();
  const { capture, dialogs } = app.stores;
  capture.setTextValue('First I opened the valve.');
  capture.setTextFiles([new File([], 'valve.pdf')]);
  // The first round stays and must lose nothing; the second starts from that same state, signs out
  // and empties the text.
  for (const given of ['cancel', 'confirm'] as const) {
    const leaving = signOut(app);
    await settle();
    dialogs.get().questions[0]?.answer(given);
    await leaving;
    expect([gate(), capture.get().textValue]).toEqual(
      given === 'cancel' ? [null, 'First I opened the valve.'] : ['sign-in', ''],
    );
  }
  expect(main.capture.session.typed).toMatchObject({ text: 'First I opened the valve.', files: ['valve.pdf'] });
});

test('at the gate for newer terms, signing out asks about an unsaved process above the gate', async () => {
  silenceConsole('warn');
  const { app, main, settle, gate, windowEvent } = await startedApp();
  const { process, dialogs } = app.stores;
  await newProcess(app);
  process.change((edit) => changeForm(edit, { title: 'Shift change' }));
  // The next check reports terms newer than those this computer has agreed to, so they are not
  // accepted unasked and the gate goes up over the process.
  Object.assign(main.device.account, { terms_accepted: false, current_terms_version: '2027-01-01' });
  await windowEvent('focus');
  for (const given of ['cancel', 'confirm'] as const) {
    expect([gate(), process.get().edit?.form.title]).toEqual(['terms', 'Shift change']);
    const leaving = signOut(app);
    await settle();
    dialogs.get().questions[0]?.answer(given);
    await leaving;
  }
  expect([gate(), process.get().edit]).toEqual(['sign-in', null]);
});

test('a build that ends after somebody else has signed in leaves them nothing of it', async () => {
  const { app, main, settle } = await startedApp();
  const { capture, dialogs } = app.stores;
  const built = Promise.withResolvers<NewSopReply>();
  // Kept open by hand, so that the build can end after the sign-in has changed hands.
  main.answer('capture-build-mixed', () => built.promise);
  await openDraft(app, draftOfNotes(['Ines alone']));
  const building = submitNewDraft(app);
  await settle();
  main.emit('auth-required', {});
  Object.assign(main.device, { account: { ...main.device.account, id: 'bo' } });
  void postSignInLoad(app);
  await settle();
  dialogs.get().questions[0]?.answer('confirm');
  await settle();
  expect(main.calls('capture-build-cancel')).toHaveLength(1);
  // This reply has a new SOP and a failed note to report. None of it may reach the newcomer:
  // nothing set aside, no toast, no SOP opened.
  built.resolve({ ok: true, id: 'new', slug: 'new', title: 'New', failedParts: 1, failedNotes: ['Ines alone'] });
  await building;
  expect([capture.get().setAside, capture.get().processing, dialogs.get().toast.message]).toEqual([null, false, '']);
  expect(app.stillOpen('new')).toBe(false);
});

describe('terms that the account lacks', () => {
  function lackingTerms() {
    silenceConsole('warn');
    const main = createFakeMain();
    main.device.account.terms_accepted = false;
    return main;
  }

  test('are recorded unasked when this computer has agreed to them', async () => {
    const main = lackingTerms();
    const recording = main.hold('terms-accept');
    const { gate, settle } = await startedApp(main);
    expect(gate()).toBeNull();
    (await recording.next()).release();
    await settle();
    expect(gate()).toBeNull();
  });

  // In the second case the request succeeds, yet the check that `acceptTerms` makes afterwards
  // still finds the terms lacking. Either way `termsAttempt` has left 'idle', so the check on
  // focus does not start another attempt.
  test.each([
    ['fails', failure('Network error')],
    ['does not take', { ok: true, accepted_terms_version: null, accepted_terms_at: null } as const],
  ])('are asked for when recording them %s, which is tried only once', async (_name, reply) => {
    const main = lackingTerms();
    main.answer('terms-accept', () => reply);
    const { gate, windowEvent } = await startedApp(main);
    await windowEvent('focus');
    expect(gate()).toBe('terms');
    expect(main.calls('terms-accept')).toHaveLength(1);
  });

  test('are asked for when they are newer, and count even if the network drops right after', async () => {
    const main = lackingTerms();
    main.device.account.current_terms_version = '2027-01-01';
    const { app, gate } = await startedApp(main);
    expect(gate()).toBe('terms');
    expect(main.calls('terms-accept')).toEqual([]);
    // `termsRecorded` marks the session before `refreshAuth` asks the service, and an offline
    // answer keeps the session's user, so the acceptance holds.
    main.answer('auth-check', () => OFFLINE);
    await acceptTerms(app);
    expect(gate()).toBeNull();
  });
});
