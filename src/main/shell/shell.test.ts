/*
 * The whole shell runs here on a simulated desktop: tests emit system events, then look at the
 * windows made and the messages sent to the page. The first group covers the main window's life,
 * from staying hidden through crashes to being opened again. The second follows links and files
 * from the system to the page. Much of it concerns order, since events may come before the launch
 * or before the page has loaded.
 */
import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setImmediate as settle } from 'node:timers/promises';
import { describe, expect, test, vi } from 'vitest';
import { shellRig } from '../../../test/support/shell-rig.ts';
import { putFiles, tempFolder } from '../../../test/support/temp-folder.ts';

/**
 * Builds the message as the page receives it: the channel name first, then one payload.
 */
const link = (action: string, params = {}) => ['deep-link', { action, params }];

describe('the main window', () => {
  test('stays hidden until it has something to show', () => {
    const { launched, userData } = shellRig();
    const { window } = launched();
    expect(window).toMatchObject({ visible: false, page: { url: 'ostrel-app://app/index.html' } });
    window.emit('readyToShow');
    expect(window).toMatchObject({ visible: true, focused: true });
    expect(existsSync(path.join(userData, 'setup_complete'))).toBe(true);
  });

  test('does not open on a Dock click or a second start while the library is still being prepared', () => {
    const { emit, seen, launched } = shellRig();
    emit('activated');
    emit('secondStart', [], '/');
    // Both events came before the launch, so neither may have made a window.
    expect(seen.windows).toEqual([]);

    const { window } = launched();
    window.minimised = true;
    emit('activated');
    // The list holds a single window, so the later click restored the existing one instead of
    // opening another.
    expect(seen.windows).toMatchObject([{ minimised: false, visible: true, focused: true }]);
  });

  test('opened a second time, guards unsaved work as the first did', () => {
    const { emit, launched, shell } = shellRig();
    const first = launched();
    first.tell('unsaved-state', true);
    // Discarding closes the window, so `mainWindow()` is null, while the shell still remembers
    // that edits were given up.
    first.tell('quit-unsaved-decision', 'discard');
    expect([shell.mainWindow(), shell.editsWereGivenUp()]).toEqual([null, true]);

    emit('secondStart', [], '/');
    expect(shell.mainWindow()).not.toBeNull();
    const second = launched();
    second.tell('unsaved-state', true);
    // The close is held back and the page is asked, so the guard also works for a window made
    // after the first was closed.
    second.window.close();
    expect(second.window).toMatchObject({ destroyed: false, page: { sent: [['confirm-quit-unsaved']] } });
  });

  test('loads a crashed page again, but one that keeps crashing only when the user comes back', async () => {
    const { launched, run, emit } = shellRig();
    const { page } = launched().window;
    page.emit('gone', 'crashed');
    page.emit('gone', 'crashed');
    // The second crash follows at once and causes no further load. After a minute has passed, a
    // crash is again answered with a reload.
    expect(page.loads).toBe(2);
    await run.clock.advance(60_000);
    page.emit('gone', 'crashed');
    expect(page.loads).toBe(3);
    page.emit('gone', 'crashed');
    // The first return reloads the crashed page; the second finds it alive, so the count rises by
    // one only.
    for (let asked = 0; asked < 2; asked++) emit('secondStart', [], '/');
    expect(page.loads).toBe(4);
  });

  test('"Show Walkthrough" brings it forward', () => {
    const { launched, seen } = shellRig();
    const { window } = launched();
    window.minimised = true;
    const [entry] = seen.menus.find(({ label }) => label === 'Help')?.entries ?? [];
    // The check narrows the type of the entry. Were the entry missing, nothing would run and the
    // expectation below would fail.
    if (typeof entry === 'object' && 'run' in entry) entry.run();
    expect(window).toMatchObject({ minimised: false, page: { sent: [['show-walkthrough']] } });
  });

  test('on Windows, its caption follows the page’s theme and keeps it', async () => {
    const { launched, prefsFile } = shellRig({ platform: 'win32' });
    // Written before the launch, because the caption's first colour is taken from the preferences
    // when the window is made.
    writeFileSync(prefsFile, '{"dark_mode":true}');
    const { window, ask } = launched();
    expect(window.made.titleBar).toMatchObject({ kind: 'captionOverlay', color: '#222220' });

    expect(await ask('titlebar-set-theme', { theme: 'light' })).toEqual({ ok: true, applied: true });
    // Maximising sets the caption again. It must repeat the page's light colour and not return to
    // the dark one still in the file.
    window.emit('maximised');
    expect(window.captions.map(({ color }) => color)).toEqual(['#F5F4F1', '#F5F4F1']);
    expect(await shellRig().launched().ask('titlebar-set-theme', { theme: 'dark' })).toEqual({
      ok: true,
      applied: false,
    });
  });

  test.each([
    ['darwin', 'setup/setup.html'],
    ['linux', 'app/index.html'],
  ] as const)('without the right to record the screen, %s opens %s', (platform, expected) => {
    const { desktop, shell, emit, seen } = shellRig({ platform });
    desktop.system.screenRecording = () => 'denied';
    shell.launch();
    // Activating must raise the setup window that is already open; the list below would show a
    // second window otherwise.
    emit('activated');
    expect(seen.windows.map(({ page }) => page.url)).toEqual([`ostrel-app://${expected}`]);
  });
});

describe('links and files from the system', () => {
  // A newer link replaces the waiting one, whether the window existed yet or not. The second
  // `finishLoading` shows that a delivered link is not kept.
  test('of the links that come before the page has loaded, the last one reaches it, once', () => {
    const { emit, launched } = shellRig();
    emit('linkOpened', 'ostrel://reset?token=old');
    const { page } = launched().window;
    emit('linkOpened', 'ostrel://reset?token=new');
    expect(page.sent).toEqual([]);
    page.finishLoading();
    page.finishLoading();
    expect(page.sent).toEqual([link('reset', { token: 'new' })]);
  });

  // Of a repeated parameter the last one counts, and it arrives decoded. Further path pieces are
  // ignored, while a frame address or another scheme sends nothing.
  test.each([
    ['ostrel://open-doc?id=a&id=b%20c', [link('open-doc', { id: 'b c' })]],
    ['ostrel:open-doc?id=a', [link('open-doc', { id: 'a' })]],
    ['ostrel:///open-doc/more', [link('open-doc')]],
    ['ostrel://frame/%2Fa.png', []],
    ['https://open-doc?id=a', []],
    ['no link', []],
  ])('%s sends %j', (url, sent) => {
    const { emit, launched } = shellRig();
    const { page } = launched().window;
    page.finishLoading();
    emit('linkOpened', url);
    expect(page.sent).toEqual(sent);
  });

  test('a second start opens its link if it has one, else its file', async () => {
    const { emit, launched, root } = shellRig();
    putFiles(root, { 'pump.ostrel': '' });
    const { page } = launched().window;
    page.finishLoading();

    emit('secondStart', ['pump.ostrel', 'ostrel://reset?token=t'], root);
    // The same relative name is looked for in an empty working folder, so this start sends
    // nothing.
    emit('secondStart', ['pump.ostrel'], tempFolder());
    emit('secondStart', ['pump.ostrel'], root);
    // Files pass through promises before they reach the page, so the test lets these finish; links
    // are sent at once.
    await settle();
    expect(page.sent).toEqual([link('reset', { token: 't' }), link('open-doc', { id: 'id of pump.ostrel' })]);
  });

  test('a file is not looked up before the library is prepared', async () => {
    const idOfPackage = vi.fn(async () => 'id');
    const { emit, launched, root } = shellRig({ idOfPackage });
    putFiles(root, { 'pump.ostrel': '' });
    emit('fileOpened', path.join(root, 'pump.ostrel'));
    await settle();
    expect(idOfPackage).not.toHaveBeenCalled();

    const { page } = launched().window;
    // Lets the lookup finish while the page is still loading, so the link has to wait for
    // `finishLoading`.
    await settle();
    page.finishLoading();
    expect(page.sent).toEqual([link('open-doc', { id: 'id' })]);
  });
});
