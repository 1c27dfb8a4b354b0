// The AI model's sentence on a pair. It is asked for only when the user rests on the pair for a moment.

import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import type { DuplicateCandidate } from '../../../shared/requests/duplicates.ts';
import { useApp } from '../../commands/context.ts';
import { useHasLasted } from '../../commands/use-has-lasted.ts';
import { useReply } from '../../commands/use-reply.ts';
import { duplicateScoreWording, similarityPercent } from '../../rules/duplicates/queue.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { Button } from '../../ui/Button.tsx';
import { Icon } from '../../ui/Icon.tsx';

/**
 * One sentence is asked for per candidate and score, and its promise is kept in the map that the
 * review hands in. A pair looked at for less than this time costs no request, while one already in
 * the map is shown without the wait. The text is undefined while waiting, null after a failure and
 * otherwise the sentence.
 */
const ASK_AFTER_MS = 700;

/** What was asked about one SOP's candidates; null where it failed. */
export type Explanations = Map<string, Promise<string | null>>;

export function Explanation({ id, other, known }: { id: string; other: DuplicateCandidate; known: Explanations }) {
  const { bridge } = useApp();
  // The score is part of the key, so a pair whose similarity has changed is explained anew.
  const key = `${other.id} ${other.score}`;
  const isDue = useHasLasted(true, ASK_AFTER_MS) || known.has(key);
  const [tries, setTries] = useState(0);

  // Never rejects: a failed call and a refusal both become null, which the map can keep and the
  // section can show.
  async function ask(): Promise<string | null> {
    const reply = await bridge.dupExplain({ id, otherId: other.id, similarity: other.score }).catch(() => null);
    return reply?.ok ? reply.explanation : null;
  }

  // The key goes from "false 0" to "true 0" when the wait is over, and to "true 1" on a second
  // try, and each change runs this again. Since the promise is stored and not its text, returning
  // to a pair while its answer is under way does not ask twice.
  const { reply: text } = useReply(`${isDue} ${tries}`, async () => {
    if (isDue && !known.has(key)) known.set(key, ask());
    return known.get(key);
  });

  // The failed promise has to be replaced in the map first: the loader asks only for a missing key
  // and would hand back the old null.
  function tryAgain() {
    known.set(key, ask());
    setTries(tries + 1);
  }

  const wording = duplicateScoreWording(other.score);
  return (
    <section className="dup-why" aria-label="Why Ostrel flagged this">
      <header>
        <Icon of={Sparkles} size={14} />
        <h2>Why Ostrel flagged this</h2>
        <span className="muted" title={wording}>
          <b>{similarityPercent(other.score)}%</b> match · {wording}
        </span>
      </header>
      <p aria-live="polite" className={text ? undefined : 'muted'}>
        {text && <BlurredText text={text} />}
        {text === undefined && 'Looking at both procedures…'}
        {text === null && (
          <>
            Couldn’t generate an explanation right now.{' '}
            <Button kind="link" onClick={tryAgain}>
              Try again
            </Button>
          </>
        )}
      </p>
    </section>
  );
}
