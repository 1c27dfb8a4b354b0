// Whatever a model answers, on every road: each word of the user stands in the SOP, or the build fails and the material
// is as it was.

import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startAuthoring, upload } from '../../../test/support/authoring-room.ts';
import { type GoodStep, MISCOUNTED, READABLE, UNUSABLE } from '../../../test/support/odd-replies.ts';
import { type ModelRequest, says, stepsFor } from '../../../test/support/scripted-model.ts';
import { pngPicture, readSop, writeSop } from '../../../test/support/sop-package.ts';
import { readPieces } from '../../shared/pieces.ts';
import { fieldsOf } from '../../shared/plain.ts';
import { LABEL_MARKS } from '../../shared/prompt-kinds.ts';
import { numbersOf } from '../../shared/source-lines.ts';

const NOTES = [
  'Open the brindle valve',
  'Rinse a cobalt filter',
  'Mind the dulcet gauge!',
  'Click Next',
  'Stop at ferrule',
];
const WORDS = ['brindle', 'cobalt', 'dulcet', 'next', 'ferrule'];
const LINES = [
  'Warning: the quokka is hot.',
  ...NOTES.map((note, at) => `${at + 1}. ${note}`),
  'Call Zephyrine when it hums.',
];
const MORE_WORDS = [...WORDS, 'quokka', 'zephyrine'];

/** What a model answers on a good day. */
function goodSteps(request: ModelRequest): GoodStep[] {
  const labels = request.pictures.length > 0 ? request.blocks.slice(0, -1) : [];
  const remarks = labels.map((label) => readPieces(label.split(LABEL_MARKS.note)[1] ?? ''));
  const notes = remarks.map((remark) => ({
    instruction: remark?.pieces.join('') ?? 'Look at it.',
    from: remark ? numbersOf(remark) : [],
  }));
  const steps = labels.length > 0 ? notes : stepsFor(request);
  return steps.map(({ instruction, from }, at) => ({ step_number: at + 1, instruction, notes: '', from }));
}

/** From which pieces were these steps written? From those whose words they hold. */
function numbersFor(request: ModelRequest) {
  const [, listed = ''] = request.text.split('THE STEPS:\n');
  const lines = stepsFor(request);
  return listed.split('\n').map((step, at) => ({
    step_number: at + 1,
    from: lines.flatMap(({ instruction, from }) => (step.includes(instruction) ? from : [])),
  }));
}

type Room = Awaited<ReturnType<typeof startAuthoring>>;
type Build = (room: Room, targetId: string) => Promise<{ ok: boolean }>;

const files = [
  upload('boiler.md', Buffer.from(`# Boiler\n${LINES.join('\n')}\n## Umber lid\nClose it.`)),
  upload('more.txt', Buffer.from('Turn the xebec key')),
];

/** These say nothing of the text, and the model tells so when it is asked for its numbers. */
const { 'other words': unsaid, 'each without its last word': cut } = READABLE;
const UNSAID = { ...UNUSABLE, 'other words': unsaid, 'each without its last word': cut };

interface Road {
  words: string[];
  build: Build;
  /** The replies of which nothing can be made. */
  refused?: object;
  /** Each of its lines is said in one step alone. */
  isText?: true;
}

const ROADS: Record<string, Road> = {
  screenshots: { words: WORDS, build: (room) => room.ask('capture-submit') },
  'a text': {
    words: MORE_WORDS,
    build: (room) => room.ask('capture-text', { input: LINES.join('\n') }),
    refused: UNSAID,
    isText: true,
  },
  files: {
    words: [...MORE_WORDS, 'umber', 'xebec'],
    build: (room) => room.ask('capture-upload', { files }),
    refused: UNSAID,
    isText: true,
  },
  'an addition': {
    words: [...MORE_WORDS, 'old'],
    refused: UNSAID,
    build(room, targetId) {
      const text = { source: { kind: 'text', text: LINES.join('\n') }, anchor: 0 };
      const sources = [text, { source: { kind: 'capture' }, anchor: null }];
      return room.ask('document-merge-content', { targetId, sources });
    },
  },
  /** The version before keeps its words. */
  'a reprocess': {
    words: [],
    build: (room, targetId) =>
      room.ask('document-merge-content', { targetId, mode: 'replace', source: { kind: 'reprocess', targetId } }),
    refused: { ...MISCOUNTED, ...UNUSABLE },
  },
};

/** The service takes sixty requests a minute from one user, and each build makes two to four. */
const REPLIES_TO_A_ROOM = 14;

/** The words that are lost; null when the build failed and left all as it was. */
async function lostOn({ words, build, isText }: Road, room: Room): Promise<string[] | null> {
  room.session.frames = [];
  NOTES.forEach(room.takeScreenshot);
  const file = path.join(room.root, 'guide.ostrel');
  const steps = NOTES.map((notes) => ({ instruction: 'Old', notes, picture: pngPicture() }));
  const { id } = await writeSop(file, { steps });
  await room.library.index.refresh();
  const material = () => [room.session.frames.length, readdirSync(room.root), readFileSync(file)];
  const before = material();

  const built = await build(room, id);
  if (!built.ok) {
    expect(material()).toEqual(before);
    return null;
  }
  const { manifest } = await readSop(path.join(room.root, `${fieldsOf(built).slug}.ostrel`));
  const { title, overview, warnings, steps: written, created_at } = manifest;
  const said = JSON.stringify([title, overview, warnings, written, created_at]).toLowerCase();
  const texts = written.map(({ instruction, notes }) => `${instruction} ${notes}`.toLowerCase());
  const twice = words.filter((word) => isText && texts.filter((text) => text.includes(word)).length > 1);
  return [
    ...words.filter((word) => !said.includes(word)),
    ...twice,
    ...(said.includes('2099-01-01') ? ['its date'] : []),
  ];
}

test.each(Object.entries(ROADS))('whatever a model answers, no word is lost of %s', async (_, road) => {
  const replies = Object.entries({ ...READABLE, ...MISCOUNTED, ...UNUSABLE });
  const lost: Record<string, string[] | null> = {};
  for (let from = 0; from < replies.length; from += REPLIES_TO_A_ROOM) {
    let odd = READABLE['as asked'];
    const script = (request: ModelRequest) => {
      if (request.text.startsWith('THE TEXT:')) return says(numbersFor(request));
      return request.text.includes('THE MISSING PIECES') ? says([]) : (odd?.(goodSteps(request)) ?? says(''));
    };
    const room = await startAuthoring({ script });
    for (const [name, reply] of replies.slice(from, from + REPLIES_TO_A_ROOM)) {
      odd = reply;
      lost[name] = await lostOn(road, room);
    }
  }
  const { refused = UNUSABLE } = road;
  expect(lost).toEqual(Object.fromEntries(replies.map(([name]) => [name, name in refused ? null : []])));
});
