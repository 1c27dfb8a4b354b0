// Takes a library off the account's list, or off this computer: first choose it, then read what that means.

import { useState } from 'react';
import type { Reply } from '../../../../shared/reply.ts';
import { DID_NOT_WORK } from '../../../../shared/reply.ts';
import type { LibraryRemoveInfo, OrgEntry, OrgLibraryRow } from '../../../../shared/requests/organisations.ts';
import { useApp } from '../../../commands/context.ts';
import { useReply } from '../../../commands/use-reply.ts';
import { LIBRARY_STATE_LABELS, libraryName, shortLibraryId } from '../../../rules/settings/library-entries.ts';
import {
  NOT_CHECKED,
  REMOVED,
  type RemovalExplanation,
  removeLibraryExplanation,
} from '../../../rules/settings/library-removal.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';
import { Dialog } from '../../../ui/Dialog.tsx';
import { Field } from '../../../ui/Field.tsx';
import { useRequest } from '../../account/use-request.ts';
import { Choice, Choices } from '../Choices.tsx';
import './RemoveLibraryDialog.css';

/**
 * Removes a library in two stages: the user picks one from the list, then sees facts and
 * consequences fetched for it before confirming. `chosen` decides which stage is drawn, and the
 * explanation derived from its info decides the buttons, the warning and whether a word must be
 * typed. Confirming sends one of three requests, depending on the explanation's action. On success
 * the text goes to `onDone`, and it is the parent that closes the dialog.
 */
interface RemoveLibraryDialogProps {
  libraries: readonly OrgLibraryRow[];
  org: OrgEntry;
  /** Also listed while a team's are: picking the personal organization may open the very library that is to go. */
  personalOrgId: string | undefined;
  /**
   * Leaves without a result, from Cancel, Close or the dialog's own cancel.
   */
  onClose(): void;
  /**
   * Called only after a successful request, with the text that the parent is to show.
   */
  onDone(text: string): void;
}

/**
 * The folder falls back to a sentence when this computer has none on record. Only the `warn` mode
 * is given the alert role, which screen readers announce at once.
 */
function Facts({ info, explanation }: { info: LibraryRemoveInfo; explanation: RemovalExplanation }) {
  return (
    <>
      <dl className="removal-facts">
        <dt>Library</dt>
        <dd>{info.name}</dd>
        <dt>Id</dt>
        <dd className="figure">{info.shortId}</dd>
        <dt>Last folder here</dt>
        <dd>{info.lastFolder ?? 'Not opened on this computer'}</dd>
      </dl>
      <b>{explanation.files}</b>
      <div className="removal-lines muted" role={explanation.mode === 'warn' ? 'alert' : undefined}>
        {explanation.lines.map((line) => (
          <p key={line}>{line}</p>
        ))}
      </div>
    </>
  );
}

export function RemoveLibraryDialog({ libraries, org, personalOrgId, onClose, onDone }: RemoveLibraryDialogProps) {
  const app = useApp();
  const { bridge } = app;
  // Asks for the personal libraries only when a team's are being viewed. For the personal
  // organization they are already in `libraries`, and asking again would list them twice.
  const { reply: own } = useReply('own', async () =>
    org.personal || !personalOrgId ? null : bridge.orgLibrariesList(personalOrgId),
  );
  // While the list is loading, or if it failed, this is empty and the dialog simply offers the
  // organization's own libraries.
  const ownLibraries = own?.ok ? own.libraries : [];
  const email = useStore(app.stores.session, ({ user }) => user?.email);
  // Null means that the list is showing. An id with null info means that the check is still
  // running, and with a reply the check has finished, well or badly.
  const [chosen, setChosen] = useState<{ id: string; info: Reply<LibraryRemoveInfo> | null } | null>(null);
  const [typed, setTyped] = useState('');
  const { busy, error, setError, run } = useRequest(DID_NOT_WORK);
  // Also worked out for a failed check, so that `explanation.error` can be shown in the dialog.
  const explanation = chosen?.info && removeLibraryExplanation(chosen.info);
  // Only the `remove` mode asks for the word, which must match exactly, including case and spaces.
  // Other modes that have an action can be confirmed at once.
  const mayAct = explanation?.action && (explanation.mode !== 'remove' || typed === explanation.word);

  async function choose(id: string | null) {
    // Taken before the early return, so going back also outdates a check that is still running.
    // Choose A, go back, choose B: a late answer for A is dropped and can't replace B's.
    const isLatest = app.latest('library-removal');
    setTyped('');
    setError(null);
    setChosen(id ? { id, info: null } : null);
    if (!id) return;
    // A request that breaks down yields the `NOT_CHECKED` reply, so the dialog leaves “Checking…”
    // in that case too.
    const info = await bridge.orgLibrariesRemoveInfo(id).catch(() => NOT_CHECKED);
    if (isLatest()) setChosen({ id, info });
  }

  async function act() {
    // Needed besides the disabled button, because Enter in the field calls this whatever has been
    // typed so far.
    if (!chosen || !mayAct || !explanation.action) return;
    const { action } = explanation;
    // The keys are the possible values of `explanation.action`. Only `remove` sends the typed word
    // along; the other two need just the id.
    const ask = {
      remove: (id: string) => bridge.orgLibrariesRemove(id, typed),
      unlink: bridge.orgLibrariesUnlink,
      forget: bridge.orgLibrariesForget,
    };
    const reply = await ask[action](chosen.id);
    // On `in-use` the library is checked again, which clears the typed word and shows a fresh
    // explanation in place of an error. Other failures return their text to `run`, which the
    // dialog's error comes from.
    if (reply.ok) onDone(REMOVED[action]);
    else if (reply.status === 'in-use') await choose(chosen.id);
    else return reply.error || DID_NOT_WORK;
  }

  // The opening text is passed only while nothing is chosen. It mentions the user's own libraries
  // once some have been loaded, so the sentence can grow while the dialog is open.
  const whose = org.personal ? 'your personal libraries' : `${org.name}’s libraries`;
  const orOwn = ownLibraries.length > 0 ? ', or one of your own' : '';
  const opening = `Choose one of ${whose}${orOwn}.${email ? ` Signed in as ${email}.` : ''}\nRemoving a library here never touches your SOP files.`;
  return (
    <Dialog
      title="Remove library"
      description={chosen ? undefined : opening}
      error={error ?? explanation?.error}
      wide
      busy={busy}
      onCancel={onClose}
      buttons={
        <>
          {chosen && (
            <Button kind="quiet" className="removal-back" disabled={busy} onClick={() => choose(null)}>
              Back
            </Button>
          )}
          <Button disabled={busy} onClick={onClose}>
            {explanation?.mode === 'info' ? 'Close' : 'Cancel'}
          </Button>
          {explanation?.action && (
            <Button kind="destroy" disabled={!mayAct} busy={busy && 'Removing…'} onClick={() => run(act)}>
              {explanation.button}
            </Button>
          )}
        </>
      }
    >
      {chosen ? (
        <div className="removal">
          {!chosen.info && (
            <p className="muted" role="status">
              Checking…
            </p>
          )}
          {chosen.info?.ok && explanation && <Facts info={chosen.info} explanation={explanation} />}
          {explanation?.mode === 'remove' && (
            <>
              <p aria-hidden>
                Type <b>{explanation.word}</b> to confirm
              </p>
              <Field
                label={`Type ${explanation.word} to confirm`}
                hideLabel
                autoFocus
                autoComplete="off"
                spellCheck={false}
                readOnly={busy}
                value={typed}
                onChange={setTyped}
                onKeyDown={({ key }) => key === 'Enter' && run(act)}
              />
            </>
          )}
        </div>
      ) : (
        <Choices>
          {[...libraries, ...ownLibraries].map((library) => (
            <Choice key={library.libraryId} name={libraryName(library)} onClick={() => choose(library.libraryId)}>
              <span className="figure">{shortLibraryId(library.libraryId)}</span> ·{' '}
              {LIBRARY_STATE_LABELS[library.state]}
              {library.linked ? ' · shared with you' : ownLibraries.includes(library) && ' · your own'}
            </Choice>
          ))}
        </Choices>
      )}
    </Dialog>
  );
}
