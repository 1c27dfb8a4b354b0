// The two gates that ask for consent: the agreement, once per computer, and updated terms, once per account.

import { type ReactNode, useState } from 'react';
import { AGREEMENT_TEXT, TERMS_SUMMARY } from '../../../shared/agreement-wording.ts';
import type { Reply } from '../../../shared/reply.ts';
import { useApp } from '../../commands/context.ts';
import { openOutside } from '../../commands/outside.ts';
import { onWebsite, WEBSITE } from '../../rules/website.ts';
import { Button } from '../../ui/Button.tsx';
import { Checkbox } from '../../ui/Checkbox.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { FullWindow } from '../../ui/FullWindow.tsx';
import { AgreementText } from './AgreementText.tsx';
import { useRequest } from './use-request.ts';
import './AgreementDialogs.css';

/**
 * Asks for consent in two full-window dialogs built on one sheet, which shows the whole agreement
 * and puts each dialog's own controls in its footer. The first dialog holds back its button until
 * a box is ticked, then calls back at once. The second runs its callback through useRequest, so a
 * refusal or a rejected promise ends in the sheet's error line and the dialog stays. Neither
 * dialog closes itself: whoever renders it has to take it away after consent.
 */
const NOT_RECORDED = 'Could not record your agreement. Please try again.';

/** A build without a web site has no policy to link to. */
function PrivacyLine() {
  const app = useApp();
  if (!WEBSITE) return null;
  // Used twice: to open the page, and spelled out in the failure message so that the user can
  // still reach the policy by hand.
  const url = onWebsite('/privacy');
  return (
    <p className="muted">
      Your use is also governed by our{' '}
      <Button kind="link" onClick={() => openOutside(app, url, `Couldn’t open your browser. The policy is at ${url}`)}>
        Privacy Policy
      </Button>
      .
    </p>
  );
}

interface AgreementSheetProps {
  title: string;
  lead: string;
  summary?: string;
  paneLabel: string;
  error?: string | null;
  /** The last line: what to tick and what to press. */
  children: ReactNode;
}

/**
 * The title is both the window's label and the heading. The heading has tabIndex -1, so script can
 * focus it without making it a tab stop, while the agreement's own pane is a tab stop.
 */
function AgreementSheet({ title, lead, summary, paneLabel, error, children }: AgreementSheetProps) {
  return (
    <FullWindow label={title}>
      <div className="agreement">
        <header>
          <h1 tabIndex={-1} data-autofocus>
            {title}
          </h1>
          <p className="muted">{lead}</p>
          {summary && <AgreementText text={summary} />}
        </header>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
        <section tabIndex={0} aria-label={paneLabel}>
          <AgreementText text={AGREEMENT_TEXT} />
        </section>
        <footer>
          <PrivacyLine />
          <ErrorLine error={error} />
          <div className="agreement-actions">{children}</div>
        </footer>
      </div>
    </FullWindow>
  );
}

/**
 * The tick is local state that starts false, so a dialog mounted again must be ticked again.
 */
export function EulaDialog({ onAgree }: { onAgree(): void }) {
  const [ticked, setTicked] = useState(false);
  return (
    <AgreementSheet
      title="End User License Agreement"
      lead="Please read the agreement below. You must agree before using Ostrel."
      paneLabel="End User License Agreement text"
    >
      <Checkbox
        className="grow"
        label="I have read and agree to the End User License Agreement"
        checked={ticked}
        onChange={setTicked}
      />
      <Button
        kind="ink"
        size="large"
        disabled={!ticked}
        title={ticked ? undefined : 'Tick the box first'}
        onClick={onAgree}
      >
        Continue
      </Button>
    </AgreementSheet>
  );
}

export function TermsUpdateDialog({ onAgree, onSignOut }: { onAgree(): Promise<Reply>; onSignOut(): void }) {
  // This sentence covers a promise that rejects; agree covers an answer that is not ok and brings
  // no text of its own.
  const { busy, error, run } = useRequest(NOT_RECORDED);

  async function agree() {
    const reply = await onAgree();
    // run shows whatever string comes back, so undefined is what leaves the error line empty.
    return reply.ok ? undefined : reply.error || NOT_RECORDED;
  }

  return (
    <AgreementSheet
      title="We've updated our terms"
      lead="Please review the changes below. You'll need to agree to continue using Ostrel."
      summary={TERMS_SUMMARY}
      paneLabel="Updated End User License Agreement"
      error={error}
    >
      <Button size="large" disabled={busy} onClick={onSignOut}>
        Sign out
      </Button>
      <Button kind="ink" size="large" busy={busy && 'Recording…'} onClick={() => run(agree)}>
        I agree
      </Button>
    </AgreementSheet>
  );
}
