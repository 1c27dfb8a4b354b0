// What all sign-in forms share: a sheet on the desk whose fields are numbered steps, with a sample SOP beside it.

import { Inbox, Info } from 'lucide-react';
import type { ReactNode } from 'react';
import { Disc } from '../../ui/Badges.tsx';
import { Button, type ButtonProps } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Field, type FieldProps } from '../../ui/Field.tsx';
import { FullWindow } from '../../ui/FullWindow.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { SampleSop } from './SampleSop.tsx';
import './SignInSheet.css';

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
          event.preventDefault();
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

export function FieldStep(field: FieldProps) {
  return (
    <div className="sign-in-step">
      <Disc aria-hidden />
      <Field size="large" required spellCheck={false} {...field} />
    </div>
  );
}

export function EmailStep(field: Omit<FieldProps, 'label'>) {
  return <FieldStep label="Email" type="email" autoComplete="email" placeholder="you@example.com" {...field} />;
}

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

/** The service cannot send mail yet; without this the user would wait for ever. */
export function OutboxNote({ of }: { of: 'code' | 'link' }) {
  return (
    <p className="sign-in-note">
      <Icon of={Inbox} size={14} />
      No e-mail goes out yet: the {of} waits in the service’s outbox. The terminal in which you started Ostrel names the
      file, and “npm run service -- outbox” shows it; in a team, ask whoever runs your Ostrel service.
    </p>
  );
}
