// Posting a request, and the first few of the board with their votes.

import { useEffect, useEffectEvent, useState } from 'react';
import { AGREEMENT_PAGE, BOARD_PAGE } from '../../../shared/account-rules.ts';
import { finiteOrNull } from '../../../shared/plain.ts';
import { BOARD_STATUS_LABELS, type BoardRequest, REQUEST_LENGTH } from '../../../shared/requests/board.ts';
import { useApp } from '../../commands/context.ts';
import { openOutside } from '../../commands/outside.ts';
import { onWebsite } from '../../rules/website.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { type FeedbackMessage, NO_ANSWER, submitMessage, topRequests, voteRefusal } from './board-answers.ts';

/**
 * Posts a feature request and lists the top of the public board, where each row casts its own
 * vote. Bridge calls that reject are turned into NO_ANSWER, so replies and failures take the same
 * path through board-answers. The typed text belongs to the parent and comes in as text and goes
 * out through onText; the list, the busy flags and the message are held here. The one message line
 * serves both posting and voting, since rows hand their refusals up through onRefused.
 */
const NONE = 'No requests yet — be the first to suggest one.';
const NOT_LISTED = 'The requests can’t be shown just now.';

/**
 * A status without an entry gives the chip an undefined tone, and its label falls back to the raw
 * status.
 */
const TONES: Record<string, 'warn' | 'process' | 'marker'> = {
  in_progress: 'warn',
  planned: 'process',
  shipped: 'marker',
};

/**
 * Having no message takes the same branch as an error, with undefined as its text. The ok and info
 * kinds are announced as a status, and ok alone gets a class of its own.
 */
function MessageLine({ message }: { message: FeedbackMessage | null }) {
  if (!message || message.type === 'err') return <ErrorLine error={message?.text} />;
  return (
    <p className={message.type === 'ok' ? 'feedback-ok' : undefined} role="status">
      {message.text}
    </p>
  );
}

function RequestRow({ request, onRefused }: { request: BoardRequest; onRefused(message: FeedbackMessage): void }) {
  const { bridge } = useApp();
  // The request only seeds this state; later numbers come from the replies to votes. After a
  // reload the new numbers still appear, because the loading line replaces the list meanwhile and
  // the rows are mounted afresh.
  const [{ vote_count, has_voted }, setVotes] = useState<Pick<BoardRequest, 'vote_count' | 'has_voted'>>(request);
  const [voting, setVoting] = useState(false);

  async function vote() {
    // The button is marked with aria-disabled, which does not stop clicks, so a second press
    // during a running vote is dropped here.
    if (voting) return;
    setVoting(true);
    const reply = await bridge.boardVote(request.id).catch(() => NO_ANSWER);
    setVoting(false);
    // An ok reply without a usable count is handled as a refusal, leaving the old number standing.
    // The test below is against null and not for truth, so a count of 0 is still taken over, as
    // when the last vote is withdrawn.
    const count = reply.ok ? finiteOrNull(reply.data?.vote_count) : null;
    if (count === null) onRefused(voteRefusal(reply));
    else setVotes({ vote_count: count, has_voted: reply.data?.voted === true });
  }

  return (
    <li>
      <button
        type="button"
        className="feedback-vote figure"
        aria-label={has_voted ? 'Remove your vote' : 'Upvote'}
        aria-pressed={has_voted}
        aria-disabled={voting}
        onClick={vote}
      >
        <span>▲</span>
        {vote_count}
      </button>
      <p className="grow" title={request.title}>
        {request.title || 'Untitled request'}
      </p>
      <Chip tone={TONES[request.status]}>{BOARD_STATUS_LABELS[request.status] ?? request.status}</Chip>
    </li>
  );
}

export function RequestTab({ text, onText }: { text: string; onText(text: string): void }) {
  const app = useApp();
  const { bridge } = app;
  const [requests, setRequests] = useState<BoardRequest[] | null>(null);
  const [loading, setLoading] = useState(true);
  const [sending, setSending] = useState(false);
  const [message, setMessage] = useState<FeedbackMessage | null>(null);
  const openPage = (page: string) => openOutside(app, onWebsite(page), 'Couldn’t open your browser.');

  // The list is replaced only when one arrives, so a failed reload brings back the previous rows.
  // If the first load fails, requests stays null and NOT_LISTED is shown, whereas an empty list
  // shows NONE.
  async function load() {
    setLoading(true);
    const listed = topRequests(await bridge.boardListPublic().catch(() => NO_ANSWER));
    if (listed) setRequests(listed);
    setLoading(false);
  }
  // As an effect event, load need not be a dependency of the effect, which can then run on mount
  // and not after each render.
  const loadFirst = useEffectEvent(load);
  useEffect(() => void loadFirst(), []);

  async function submit() {
    // Measured on the trimmed text, which is also what is sent, so blanks cannot make up the
    // minimum. The upper limit is held by the textarea's maxLength.
    if (text.trim().length < REQUEST_LENGTH.min)
      return setMessage({ type: 'err', text: 'Please write a little more.' });
    // Also makes the textarea read-only, so the clearing after a successful post cannot wipe out
    // words typed in the meantime.
    setSending(true);
    const reply = await bridge.boardSubmit(text.trim()).catch(() => NO_ANSWER);
    setSending(false);
    setMessage(submitMessage(reply));
    // Cleared on success only; after a failure the text stays for another try.
    if (reply.ok) onText('');
    // A merged post adds a vote to a request that may be on screen, so the list is fetched again.
    // A new one awaits review before it is listed, so no reload follows.
    if (reply.data?.outcome === 'merged') await load();
  }

  return (
    <>
      <section className="feedback-section">
        <h3>Suggest something</h3>
        <p className="muted">
          Posts are public — other users can see and vote on them, so leave anything confidential out.
        </p>
        <textarea
          aria-label="Your request"
          placeholder="e.g. Let me export several SOPs to a single PDF at once."
          rows={4}
          maxLength={REQUEST_LENGTH.max}
          readOnly={sending}
          value={text}
          onChange={({ target }) => onText(target.value)}
        />
        <MessageLine message={message} />
        <div className="feedback-send">
          <p className="grow faint">
            By posting, you agree to our{' '}
            <Button kind="link" onClick={() => openPage(AGREEMENT_PAGE)}>
              Terms
            </Button>
          </p>
          <Button kind="ink" busy={sending && 'Sending…'} onClick={submit}>
            Submit request
          </Button>
        </div>
      </section>
      <section className="feedback-section">
        <h3>Top requests</h3>
        {loading || !requests?.length ? (
          <p className="muted">{loading ? 'Loading…' : requests ? NONE : NOT_LISTED}</p>
        ) : (
          <ul className="feedback-requests">
            {requests.map((request) => (
              <RequestRow key={request.id} request={request} onRefused={setMessage} />
            ))}
          </ul>
        )}
        <p>
          <Button kind="link" onClick={() => openPage(BOARD_PAGE)}>
            See the full list ↗
          </Button>
        </p>
      </section>
    </>
  );
}
