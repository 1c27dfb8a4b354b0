/*
 * Runs whole exports in a room made for each test, then checks the reply, the file's name and
 * content, and what is left on disk. `ask` gives the plain reply of a request, while `exported`
 * gives the file that came of it. Trouble comes from a hook on file calls, from a translator or
 * workshop passed to the room, or from a cancel sent in the middle of a job. Such hooks must be
 * set before the request that they are to disturb.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { stepsSaying } from '../../../test/support/documents-room.ts';
import { sharedWorkshop, startExportRoom } from '../../../test/support/export-room.ts';
import { readWord } from '../../../test/support/exported-files.ts';
import { colorAt, plainPicture } from '../../../test/support/pictures.ts';
import { pngPicture, writeZip } from '../../../test/support/sop-package.ts';
import { failWith } from '../../../test/support/watched-files.ts';
import { createHelpers } from '../../desktop/helpers/helpers.ts';
import { fieldsOf } from '../../shared/plain.ts';
import { DISK_FULL } from '../kit/disk-sentences.ts';
import { createWorkshop } from './workshop/workshop.ts';

/**
 * Each picture has a grey level of its own, and `levelsOf` reads it back from one pixel. A list of
 * numbers thus tells which pictures went out and in what order.
 */
const grey = (level: number) => pngPicture(64, 36, [level, level, level]);
const levelsOf = (pictures: Buffer[]) => Promise.all(pictures.map(async (one) => (await colorAt(one, 1, 1))[0]));

test('the proposed name tells the title, the earlier version and the language of a translation', async () => {
  const asked: string[] = [];
  const { room, add, exported, ask } = await startExportRoom({
    async translate(doc, from, to) {
      asked.push(`${from}>${to}`);
      return { ...doc, title: 'Passwort ändern' };
    },
  });
  // 'xx' is no language that the program knows. The expected 'en>de' below shows that such a
  // document counts as English.
  const first = await add({ title: 'Reset a Password', authoring_language: 'xx', steps: ['Old way'] });
  await room.ask('document-commit-version', { token: first, version_kind: 'incremental', origin: 'existing' });
  const draft = await room.open('guide');
  // Finalizing makes a new current version, so `first` now stands for an earlier one that still
  // says 'Old way'.
  await room.save(draft, { steps: stepsSaying('New way') }, { finalize: true });
  const slug = draft.id ?? '';

  // Name and content are joined into one string so that one pattern can check both. The `s` flag
  // lets `.*` run across lines.
  const seen = async (request: object) => {
    const { name, bytes } = await exported('md', { slug, ...request });
    return `${name}\n${bytes}`;
  };
  expect(await seen({ version_id: slug, lang: 'en' })).toMatch(/^reset_a_password\.md.*New way/s);
  // Neither value can be used: 'a/b' is no valid slug and 'yy' no known language. Both are passed
  // over, which gives the current version, untranslated.
  expect(await seen({ version_id: 'a/b', lang: 'yy' })).toMatch(/^reset_a_password\.md/);
  // As a slug, the replaced version's id leads to the current text. As `version_id`, in the next
  // check, it means the old text itself.
  expect(await seen({ slug: first })).toContain('New way');
  // An earlier version is named after the package file, 'guide', and not after the title.
  expect(await seen({ version_id: first })).toMatch(/^guide_v1\.0\.md.*Old way/s);
  expect(await seen({ lang: 'de' })).toMatch(
    /^reset_a_password_DE\.md\n# Passwort ändern.*übersetzt aus dem English.*Schritt 1/s,
  );
  // Five exports were made, but only the German one may have reached the translator.
  expect(asked).toEqual(['en>de']);

  // Each request fails at a later point than the one before: at the slug's form, at the search for
  // the document, and at the search for the version.
  const refusals = [{ slug: '../x' }, { slug: 'nobody' }, { slug, version_id: 'other' }].map((request) =>
    ask('md', request),
  );
  expect((await Promise.all(refusals)).map((reply) => !reply.ok && reply.error)).toEqual([
    'Invalid document id',
    'Document not found.',
    'That version can’t be exported.',
  ]);
});

test('a dismissed dialog translates nothing, and a failed translation writes and shows nothing', async () => {
  let translations = 0;
  const { add, ask, seen, out } = await startExportRoom({
    // The count goes into the error's text, so "(1)" below proves that the dismissed export never
    // called the translator.
    translate: () => Promise.reject(new Error(`No model (${++translations}).`)),
  });
  const request = { slug: await add({}), lang: 'fr', openFolder: true };
  seen.dismiss = true;
  expect(await ask('docx', request)).toEqual({ ok: false, canceled: true });
  seen.dismiss = false;
  expect(await ask('docx', request)).toEqual({
    ok: false,
    error: 'Translation failed — export aborted: No model (1).',
  });
  expect([readdirSync(out), seen.revealed]).toEqual([[], []]);
});

test.each(['html', 'docx', 'md'] as const)(
  'on a full disk the old %s file stays, and the next export works',
  async (format) => {
    const { room, add, ask, seen, out } = await startExportRoom();
    const request = { slug: await add({ steps: [{ picture: grey(1) }] }), openFolder: true };
    const file = path.join(out, `guide.${format}`);
    writeFileSync(file, 'last week');
    // Matches by the beginning of the path, so a file written beside the target under a longer
    // name fails as well.
    room.set.onFileCall = failWith('ENOSPC', (call) => call.name === 'open' && call.file.startsWith(file));
    expect(await ask(format, request)).toEqual({ ok: false, error: expect.stringContaining(DISK_FULL) });
    // The listing shows that no half-written file stays behind, and the content that the old file
    // was not emptied first.
    expect([readdirSync(out), readFileSync(file, 'utf8')]).toEqual([[`guide.${format}`], 'last week']);

    room.set.onFileCall = undefined;
    expect(await ask(format, request)).toMatchObject({ ok: true, path: file });
    expect(seen.revealed).toEqual([file]);
  },
);

// 'pictures' and 'writing' are stages that the job reports to the window. 'the last moment' is
// none of these, but the opening of the file that is to be saved.
test.each([
  ['pictures', 'html'],
  ['writing', 'docx'],
  ['writing', 'md'],
  ['the last moment', 'md'],
  ['the last moment', 'html'],
] as const)('called off at %s, an export as %s leaves the old file and nothing else', async (moment, format) => {
  const { room, add, ask, cancel, window, seen, out } = await startExportRoom();
  const slug = await add({ steps: [{ picture: grey(1) }, { picture: grey(2) }] });
  const file = path.join(out, `guide.${format}`);
  writeFileSync(file, 'last week');
  const { send } = window.page;
  // The message is passed on first, and the cancel follows at once, while the job is still in that
  // stage.
  window.page.send = (event, payload) => {
    send(event, payload);
    if (fieldsOf(payload).stage === moment) void cancel('sop');
  };
  room.set.onFileCall = ({ name, file: opened }) =>
    moment === 'the last moment' && name === 'open' && opened.startsWith(file) && cancel('sop');

  // Nothing runs yet, so there is nothing to call off, and the answer must say so.
  expect(await cancel('sop')).toEqual({ ok: false });
  expect(await ask(format, { slug, openFolder: true })).toEqual({ ok: false, canceled: true });
  expect([readdirSync(out), readFileSync(file, 'utf8'), seen.revealed]).toEqual([[`guide.${format}`], 'last week', []]);
  // The folder that the package was unpacked into must go after a cancel too.
  expect(readdirSync(path.join(room.workingDir, '_export'))).toEqual([]);
});

test('a translation that is called off ends at once', async () => {
  const { add, ask, cancel } = await startExportRoom({
    translate: (_doc, _from, _to, signal) =>
      new Promise((_, reject) => {
        // Nothing else settles this promise, so the export can end only through the signal. The
        // listener is in place before the cancel is sent, or the event could be missed.
        signal.addEventListener('abort', reject);
        void cancel('process').then(() => cancel('sop'));
      }),
  });
  expect(await ask('pdf', { slug: await add({}), lang: 'fr' })).toEqual({ ok: false, canceled: true });
});

test('exports may overlap, touch no folder of the editor, and leave none of their own', async () => {
  const { room, add, exported } = await startExportRoom();
  const slug = await add({ steps: [{ picture: grey(1) }] });
  await room.open(slug);
  // Leaves out only the entry '_export' itself. A folder forgotten inside it would be listed with
  // a longer path and fail the comparison.
  const listing = () =>
    readdirSync(room.workingDir, { recursive: true, encoding: 'utf8' }).filter((name) => name !== '_export');
  const before = listing();
  const touched: string[] = [];
  // Records `to` as well, so that a call with a second path, such as a rename, cannot reach the
  // editor's folders unnoticed.
  room.set.onFileCall = ({ file, to }) => touched.push(file, to);
  await Promise.all((['html', 'docx', 'md'] as const).map((format) => exported(format, { slug })));
  expect(listing()).toEqual(before);
  expect(touched.filter((file) => file.includes('_open'))).toEqual([]);
});

test('a second Markdown export gets a pictures folder of its own, and links to it', async () => {
  const { add, exported, out } = await startExportRoom();
  const slug = await add({ steps: ['No picture', { picture: grey(1) }] });
  await exported('md', { slug });
  const { bytes, imagesFolder } = await exported('md', { slug });
  expect(imagesFolder).toBe(path.join(out, 'guide_images 2'));
  // The space in the folder's name must be encoded for the link to work. The picture is step-02
  // because the step without one is counted too.
  expect(String(bytes)).toContain('![Step 2](guide_images%202/step-02.png)');
});

test('pictures go by position, and nothing stands in for an edited one that cannot be read', async () => {
  const { room, exported, seen } = await startExportRoom();
  const frame = (level: number) => `frames/${level}.png`;
  // Level 99 marks pictures that must not appear. The null entry and the section header take no
  // number, which leaves seven steps. A lost `annotated_path` falls back to the frame, here 30,
  // but a lost edited picture does not, since the frame may show what the edit removed.
  const steps = [
    { step_number: 1, frame_path: frame(10) },
    null,
    { step_number: 1, frame_path: frame(20) },
    { step_number: null, frame_path: frame(30), annotated_path: 'frames/gone.png' },
    { is_section_header: true, frame_path: frame(99) },
    { edited_path: frame(40), frame_path: frame(99) },
    { edited_path: 'frames/gone.png', annotated_path: frame(99), frame_path: frame(99) },
    { edited_path: '../outside.png', frame_path: frame(99) },
    { image_data: 'bm8gcGljdHVyZQ==', frame_path: frame(99) },
  ];
  await writeZip(path.join(room.root, 'odd.ostrel'), {
    ...Object.fromEntries([10, 20, 30, 40, 99].map((level) => [frame(level), grey(level)])),
    'manifest.json': JSON.stringify({
      id: 'odd',
      version: 5,
      steps,
      warnings: [{ text: 'Unseen' }, 7],
      changelog: [null],
    }),
  });
  // The package was written straight to disk, so the index has to look again before 'odd' can be
  // found.
  await room.library.index.refresh();

  expect(await levelsOf((await exported('md', { slug: 'odd' })).beside)).toEqual([10, 20, 30, 40]);
  expect(seen.lines).toHaveLength(3);
  const { paragraphs } = await readWord((await exported('docx', { slug: 'odd' })).bytes);
  // A missing title and a numeric version still give readable lines. The warning that is an object
  // and the null change leave no paragraph at the end, while the number 7 is shown as text.
  expect([...paragraphs.slice(0, 2), ...paragraphs.slice(-3)]).toEqual([
    'Untitled Document',
    'v5',
    '  Step 7',
    'Warnings',
    '⚠ 7',
  ]);
});

test('when framing fails, only a picture without crop and marks goes out as it is', async () => {
  const { add, exported } = await startExportRoom({
    workshop: {
      // Only the framing fails; other work still goes to the shared workshop.
      run: (name, ...args) =>
        name === 'framePicture' ? Promise.reject(new Error('refused')) : sharedWorkshop.run(name, ...args),
    },
  });
  const slug = await add({
    steps: [
      { picture: grey(10), crop_hint: { x: 0, y: 0, width: 0.5, height: 0.5 } },
      { picture: grey(20), annotations: [{ type: 'text', x: 5, y: 50, text: 'Here' }] },
      { picture: await plainPicture({ format: 'jpeg' }) },
    ],
  });
  const { imagesFolder } = await exported('md', { slug });
  // Unframed, the first picture would show what its crop cuts away, and the second would lack its
  // mark. Only the third may go out, under the number of its own step.
  expect(readdirSync(imagesFolder ?? '')).toEqual(['step-03.jpg']);
});

test.each([
  [1, { ok: true }],
  [2, { ok: false, error: 'The export stopped unexpectedly. Try again.' }],
])('an export whose process dies %i times loses no picture without a word', async (deaths, reply) => {
  const helpers = createHelpers();
  let started = 0;
  const workshop = createWorkshop({
    start(script, options) {
      const helper = helpers.start(script, options);
      // Kills the first `deaths` processes as soon as they have started. After one death a second
      // process finishes the work; after two the export gives up with an error instead of leaving
      // the picture out.
      if (++started <= deaths) helper.on('started', helper.kill);
      return helper;
    },
  });
  const { add, ask } = await startExportRoom({ workshop });
  expect(await ask('md', { slug: await add({ steps: [{ picture: grey(10) }] }) })).toMatchObject(reply);
  helpers.killAll();
});

test('a brand colour or logo that is none is left out', async () => {
  const { add, exported, preferences, out } = await startExportRoom();
  const slug = await add({});
  const logoPath = path.join(out, 'logo.png');
  // Text under a picture's name: the content has to decide, not the ending.
  writeFileSync(logoPath, 'a private key');
  preferences.documentBranding = { highlightColor: 'red;}</style><p>', logoPath };
  const page = String((await exported('html', { slug })).bytes);
  expect(page).toContain('--brand-color: #5ECBA1;');
  expect(page).not.toContain('<img');
});

test('a draft that waits in Review is exported to whoever may read it there', async () => {
  const { room, ask, exported } = await startExportRoom();
  room.set.role = 'contributor';
  const draft = { title: 'Held', steps: stepsSaying('Not approved yet') };
  const { id: slug } = await room.documents.writeNew(draft, undefined, { hold: true });
  const { name, bytes } = await exported('md', { slug });
  expect(`${name}\n${bytes}`).toMatch(/^held\.md.*Not approved yet/s);

  room.set.role = 'reader';
  // Same room and same draft, so the role alone makes the difference.
  expect(await ask('md', { slug })).toMatchObject({ ok: false });
});
