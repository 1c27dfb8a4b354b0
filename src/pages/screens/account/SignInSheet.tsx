// What all sign-in forms share: a sheet on the desk whose fields are numbered steps, with a sample SOP beside it.

import { Inbox, Info } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { LetterKind } from '../../../shared/requests/accounts.ts';
import { useApp } from '../../commands/context.ts';
import { Disc } from '../../ui/Badges.tsx';
import { Button, type ButtonProps } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Field, type FieldProps } from '../../ui/Field.tsx';
import { FullWindow } from '../../ui/FullWindow.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { SampleSop } from './SampleSop.tsx';
import './SignInSheet.css';

/**
 * Supplies the frame and the parts from which the sign-in, reset and verification forms are put
 * together. A form passes its steps as children and its action as onSubmit; the submit button is a
 * real one, so a click on it arrives through the form's submit event. The parts hold no state,
 * apart from the outbox note, which asks the bridge for a waiting letter by itself.
 */
interface SignInSheetProps {
  label: string;
  children: ReactNode;
  onSubmit?(): void;
}

export function SignInSheet({ label, children, onSubmit }: SignInSheetProps) {
  return (
    <FullWindow label={label} className="sign-in">
      <form
        className="sign-in-sheet"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew, losing
          // all state.
          event.preventDefault();
          // A sheet with nothing to send, such as the inbox note of a reset, leaves the handler
          // out.
          onSubmit?.();
        }}
      >
        <div className="wordmark">Ostrel</div>
        {children}
      </form>
      <SampleSop />
    </FullWindow>
  );
}

export function Headline({ title, children }: { title: string; children: ReactNode }) {
  return (
    <header className="sign-in-headline">
      <h1>{title}</h1>
      <p className="muted">{children}</p>
    </header>
  );
}

/**
 * The field's own props are spread last, so a form can override the defaults set before them.
 */
export function FieldStep(field: FieldProps) {
  return (
    <div className="sign-in-step">
      <Disc aria-hidden />
      <Field size="large" required spellCheck={false} {...field} />
    </div>
  );
}

/**
 * The label is left out of the props because it is fixed here; the other defaults can be replaced
 * by the caller.
 */
export function EmailStep(field: Omit<FieldProps, 'label'>) {
  return <FieldStep label="Email" type="email" autoComplete="email" placeholder="you@example.com" {...field} />;
}

/**
 * Takes the error out and passes the rest to the button. With no error the wrapper is left out
 * too, so no empty box takes up room.
 */
export function SubmitStep({ error, ...button }: ButtonProps & { error: string | null }) {
  return (
    <>
      {error && (
        <div className="sign-in-error">
          <ErrorLine error={error} />
        </div>
      )}
      <div className="sign-in-step sign-in-submit">
        <Disc aria-hidden />
        <Button type="submit" kind="ink" size="large" {...button} />
      </div>
    </>
  );
}

export function Links({ children }: { children: ReactNode }) {
  return <footer className="sign-in-links">{children}</footer>;
}

export function Notice({ children }: { children: ReactNode }) {
  return (
    <p className="sign-in-note" role="status">
      <Icon of={Info} size={14} />
      {children}
    </p>
  );
}

/**
 * The word for each kind of letter, fitted into both the note and the "No code waits for"
 * sentence.
 */
const LETTERS = { verify: 'code', reset: 'link' };

/** The service cannot send mail yet; without this the user would wait for ever. */
export function OutboxNote({ email, kind }: { email: string; kind: LetterKind }) {
  const { bridge } = useApp();
  // Starts false, so the outbox wording stands until the bridge answers ok, and stays if that
  // first call fails.
  const [isHere, setIsHere] = useState(false);
  // Null until the user asks. After that it holds either the letter or the sentence saying there
  // is none, and both appear in the same place.
  const [letter, setLetter] = useState<string | null>(null);

  useEffect(() => {
    bridge.authWaitingLetter(email, kind).then(
      ({ ok }) => setIsHere(ok),
      () => {},
    );
  }, [bridge, email, kind]);

  /** Asked anew each time: another code may have been sent meanwhile. */
  async function show() {
    // A failed call becomes null, so it ends in the same sentence as an answer without a letter.
    const reply = await bridge.authWaitingLetter(email, kind).catch(() => null);
    setLetter((reply?.ok && reply.letter) || `No ${LETTERS[kind]} waits for ${email}.`);
  }

  return (
    <div className="sign-in-note">
      <Icon of={Inbox} size={14} />
      <div>
        No e-mail goes out yet: the {LETTERS[kind]} waits{' '}
        {isHere ? 'on this computer. ' : 'in the service’s outbox. Ask whoever runs your Ostrel service for it.'}
        {isHere && (
          <Button kind="link" onClick={show}>
            Show the letter
          </Button>
        )}
        {letter && <pre className="sign-in-letter">{letter}</pre>}
      </div>
    </div>
  );
}
