// The maker of a draft goes on writing while somebody else decides on it.

import { expect, test } from 'vitest';
import { stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { reviewTeam } from '../../../../test/support/review-team.ts';
import { granted, textsUnder } from '../../../../test/support/reviewer.ts';
import type { SaveReply } from '../../../shared/save.ts';
import { sideBySide } from '../../kit/side-by-side.ts';

type Team = Awaited<ReturnType<typeof reviewTeam>>;

interface Decision {
  /** A contributor, unless only an editor can have made it. */
  by?: 'bo' | 'cy';
  /** Makes what is decided on. Answers its token. */
  make(team: Team): Promise<string>;
  decide(team: Team, token: string, seen: string): Promise<{ ok: boolean }>;
  /** Whoever decides on an SOP's fate for good ends the writing, too. */
  endsWriting?: true;
  /** Where the maker's last text may be afterwards. */
  kept?: string;
}

const IN_REVIEW = 'library/.ostrel_library/{arrivals,pending}/*/*.ostrel';
const approve: Decision['decide'] = ({ ann }, id, expectUpdatedAt) =>
  ann.ask('arrivals-admit', { id, expectUpdatedAt });

const DECISIONS: Record<string, Decision> = {
  'a new SOP is approved': { make: ({ cy }) => cy.write('new'), decide: approve },
  'an edit is approved': {
    by: 'bo',
    make: ({ id, bo }) => bo.holdEdit(id, 'edit'),
    decide: approve,
    endsWriting: true,
  },
  'a new version is approved': { make: ({ id, cy }) => cy.holdVersion(id), decide: approve },
  'a proposal is published': {
    make: ({ id, cy }) => cy.propose(id),
    decide: ({ ann }, token, expectUpdatedAt) => ann.ask('document-publish-version', { token, expectUpdatedAt }),
  },
  'a group is approved': {
    async make({ ann, cy }) {
      const ids = [await cy.write('new'), await cy.write('other')];
      granted(await ann.ask('arrivals-process-group', { ids, title: 'Both' }));
      return `${ids[0]}`;
    },
    async decide({ ann, bo }) {
      const { items, processes } = await bo.list();
      const seen = Object.fromEntries([...items, ...processes].map((one) => [one.id, one.updatedAt]));
      return ann.ask('arrivals-process-admit', { id: `${processes[0]?.id}`, seen });
    },
  },
  'an SOP is discarded': {
    make: ({ cy }) => cy.write('new'),
    decide: ({ ann }, id) => ann.discard(id),
    endsWriting: true,
    kept: `{${IN_REVIEW},Ann/bin/*}`,
  },
};

/** Answers how many file calls the decision takes. At one of them the maker saves once more. */
async function decideWhileWriting(
  { by = 'cy', make, decide, endsWriting, kept = IN_REVIEW }: Decision,
  savesAt: number,
): Promise<number> {
  const team = await reviewTeam();
  const { root, home, ann, [by]: maker } = team;
  const token = await make(team);
  granted(await maker.rewrite(token, 'seen'));
  const view = await maker.open(token);
  let calls = 0;
  let save: Promise<SaveReply> | undefined;
  let at = '';
  ann.set.onFileCall = async ({ name, file, to, writes }) => {
    // An unlink follows the last look at the file at once; the Trash of a system can take its time.
    const counts = (writes && name !== 'unlink') || name === 'open' || name === 'trash';
    if (!counts || !(to || file).startsWith(root) || ++calls !== savesAt) return;
    at = `${name} ${file} ${to}`;
    save = maker.save(view, { steps: stepsSaying('unseen') });
    await save;
  };
  const { ok } = await decide(team, token, `${view.updated_at}`);
  // Some of its work goes on in the background.
  ann.set.onFileCall = undefined;
  const reply = await save;

  const moment = `${at}: decided ${ok}, saved ${JSON.stringify(reply)}`;
  expect(JSON.stringify(await textsIn(root)), moment).not.toContain('unseen');
  if (reply && !endsWriting) expect(reply.ok, moment).toBe(true);
  if (reply?.ok) expect(await textsUnder(home, kept), moment).toContain('unseen');
  return calls;
}

test.each(Object.entries(DECISIONS))(
  'what is saved while %s never gets into the library, and is not lost',
  async (_, decision) => {
    const calls = await decideWhileWriting(decision, 0);
    expect(calls).toBeGreaterThan(8);
    const moments = Array.from({ length: calls }, (_call, at) => at + 1);
    await sideBySide(moments, 6, (savesAt) => decideWhileWriting(decision, savesAt));
  },
);
