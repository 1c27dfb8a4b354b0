// A new, empty library: its name and the place for its folder. The main process judges both while the user types.

import { ChevronRight, Cloud, Ellipsis, Folder, HardDrive } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { NewLibraryPlace } from '../../../shared/requests/organisations.ts';
import { changeLibrary } from '../../commands/change-library.ts';
import { useApp } from '../../commands/context.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Field } from '../../ui/Field.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { useRequest } from '../account/use-request.ts';
import './NewLibraryDialog.css';

/**
 * Each change of name or place starts the wait again, so quick typing leads to one question and
 * not one per letter.
 */
const PREVIEW_DELAY_MS = 120;
const NOT_CREATED = 'Couldn’t create the library.';
const NOT_USABLE = 'That folder can’t be used.';
/**
 * The keys are the values of a place's `kind`. A folder the user picked gets the folder icon
 * instead.
 */
const PLACE_ICONS = { cloud: Cloud, local: HardDrive };

interface NewLibraryDialogProps {
  orgId: string;
  onClose(): void;
  /** The new library is open by now. */
  onCreated(): void;
  /**
   * Leaves the choice of an existing folder to the caller; the dialog doesn't close itself for it.
   */
  onUseExisting(): void;
}

/**
 * Joins the places offered for the organisation with the one folder the user may have picked, and
 * keeps the selection by id. `onError` must stay the same function between renders, or the effect
 * would ask for the places again.
 */
function usePlaces(orgId: string, onError: (error: string | null) => void) {
  const { bridge } = useApp();
  // Null until the answer is there, which the dialog shows as an ellipsis. A failure gives an
  // empty list, so picking a folder remains possible.
  const [offer, setOffer] = useState<{ orgName?: string; places: NewLibraryPlace[] } | null>(null);
  const [picked, setPicked] = useState<NewLibraryPlace | null>(null);
  const [selectedId, select] = useState<string | null>(null);

  useEffect(() => {
    // A call that throws becomes null: the list is then empty and no message is set. Only an
    // answer that refuses brings an error.
    void bridge
      .libraryNewPlaces(orgId)
      .catch(() => null)
      .then((reply) => {
        setOffer(reply?.ok ? reply : { places: [] });
        // A folder picked before this answer came stays selected; the default applies only when
        // nothing has been chosen.
        if (reply?.ok) select((chosen) => chosen ?? reply.defaultId);
        else if (reply) onError(reply.error || 'Couldn’t list the places for a new library.');
      });
  }, [bridge, orgId, onError]);

  async function pickFolder() {
    onError(null);
    const reply = await bridge.libraryNewPick().catch(() => null);
    // Null, from a call that threw, clears the error; a refusal shows its own text or, if that is
    // empty, the general one.
    if (!reply?.ok) return onError(reply && (reply.error || NOT_USABLE));
    // Backing out keeps the earlier pick and the selection.
    if (reply.canceled) return;
    // A second pick replaces the first, so at most one picked folder stands in the list.
    setPicked(reply.place);
    select(reply.place.id);
  }

  // The picked folder comes last. `selected` is looked up by id and is undefined when no place
  // matches, which keeps "Create" disabled.
  const places = [...(offer?.places ?? []), ...(picked ? [picked] : [])];
  return { offer, places, picked, selected: places.find(({ id }) => id === selectedId), select, pickFolder };
}

/** The earlier answer stays on screen until a newer one has come. */
function usePreview(name: string, placeId: string | undefined) {
  const { bridge, clock, latest } = useApp();
  const [preview, setPreview] = useState<ReplyOf<'library-new-preview'> | null>(null);
  useEffect(() => {
    // Taken before the early return, so that emptying the name counts as a newer turn as well and
    // a late answer to the old name can be told apart.
    const isLatest = latest('new-library-preview');
    // With a blank name or no place there is nothing to ask, and the old answer goes at once.
    if (name.trim() === '' || !placeId) return setPreview(null);
    // What `after` returns serves as the cleanup of the effect, so a change within the delay calls
    // off the question that was waiting.
    return clock.after(PREVIEW_DELAY_MS, () => {
      // An answer that isn't ok clears the preview, while a call that throws leaves the earlier
      // one in place.
      bridge.libraryNewPreview(name, placeId).then(
        (reply) => isLatest() && setPreview(reply.ok ? reply : null),
        () => {},
      );
    });
  }, [bridge, clock, latest, name, placeId]);
  return preview;
}

/**
 * Joins the two hooks above: the selected place and the typed name lead to a preview, and the
 * preview decides whether "Create" is offered.
 */
export function NewLibraryDialog({ orgId, onClose, onCreated, onUseExisting }: NewLibraryDialogProps) {
  const app = useApp();
  const group = useId();
  const [name, setName] = useState('');
  const { busy, error, setError, run } = useRequest(NOT_CREATED);
  const { offer, places, picked, selected, select, pickFolder } = usePlaces(orgId, setError);
  const preview = usePreview(name, selected?.id);
  // Set only when a place is selected and the preview has a name and no problem. It enables
  // "Create" and the Enter key and shows the path. The request itself sends the typed `name`, not
  // this one.
  const folderName = selected && !preview?.problem && preview?.name;

  // Hands an error text back to `run`, or nothing. Without a reply, or when it was cancelled,
  // there is neither an error nor a call of `onCreated`, and the dialog stays open.
  async function create() {
    if (!selected) return;
    const reply = await changeLibrary(app, () => app.bridge.libraryNewCreate(orgId, name, selected.id));
    if (reply && !reply.ok) return reply.error || NOT_CREATED;
    if (reply && !reply.canceled) onCreated();
  }

  // Wraps a setter so that an error from the last attempt goes as soon as the name or the place
  // changes.
  const clearingError = (change: (value: string) => void) => (value: string) => {
    setError(null);
    change(value);
  };

  // While busy the name is read-only and not disabled, because a disabled field would lose the
  // focus. The radio buttons share the generated `group` name, which makes them one group apart
  // from any others on the page.
  return (
    <Dialog
      title="New library"
      className="new-library"
      error={error}
      busy={busy}
      onCancel={onClose}
      buttons={
        <>
          <Button kind="link" disabled={busy} onClick={onUseExisting}>
            Use an existing folder…
          </Button>
          <span className="grow" />
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button kind="ink" disabled={!folderName} busy={busy && 'Creating…'} onClick={() => run(create)}>
            Create
          </Button>
        </>
      }
    >
      {offer?.orgName && <Chip className="new-library-org cut">{offer.orgName}</Chip>}
      <Field
        data-autofocus
        label="Library name"
        hideLabel
        placeholder="Name"
        size="large"
        maxLength={120}
        spellCheck={false}
        readOnly={busy}
        value={name}
        onChange={clearingError(setName)}
        onKeyDown={({ key }) => key === 'Enter' && folderName && run(create)}
      />
      <div className="new-library-places" role="radiogroup" aria-label="Where the library goes">
        {!offer && <p className="faint">…</p>}
        {places.map((place) => (
          <label key={place.id}>
            <Icon of={place === picked ? Folder : PLACE_ICONS[place.kind]} />
            <span className="grow cut">{place.label}</span>
            <input
              type="radio"
              name={group}
              checked={place === selected}
              disabled={busy}
              onChange={() => clearingError(select)(place.id)}
            />
          </label>
        ))}
        <button type="button" disabled={busy} onClick={pickFolder}>
          <Icon of={Ellipsis} />
          <span className="grow">{picked ? 'Another folder…' : 'Other folder…'}</span>
          <Icon of={ChevronRight} size={12} />
        </button>
      </div>
      <div className="new-library-path">
        {folderName && (
          <>
            <Icon of={Folder} size={13} />
            <span className="muted">
              {selected.label} › <b>{folderName}</b>
            </span>
          </>
        )}
        <ErrorLine error={preview?.problem} />
      </div>
    </Dialog>
  );
}
