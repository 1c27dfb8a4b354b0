// The tags of an SOP while it is edited: each can be renamed or removed, and one added.

import { X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useApp } from '../../commands/context.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import type { EditorApi } from '../../state/open-sop/edit-session.ts';
import { withTagAdded, withTagRenamed } from '../../state/open-sop/tag-list.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { useMask } from '../blur/use-shown.ts';

/**
 * Shows each distinct tag as a chip, or as a text field while the one state value `typing` holds
 * that tag, and ends with a button that turns into a field for a new tag in the same way. A field
 * hands over its text through `onCommit` and then ends through `onClose`. Commits go through
 * `edit.patchDoc` and are worked out from the tags the document has at that moment, not from the
 * `tags` that were rendered.
 */
export function Tags({ tags, edit }: { tags: string[]; edit: EditorApi }) {
  const adder = useRef<HTMLButtonElement>(null);
  /** The tag that is being renamed, or the empty text while a new one is typed. */
  const [typing, setTyping] = useState<string | null>(null);

  // A null from `to` is passed on in place of a patch. An empty list is truthy, so taking away the
  // last tag still makes a patch.
  function change(to: (tags: string[]) => string[] | null) {
    edit.patchDoc((doc) => {
      const changed = to(doc.tags);
      return changed && { tags: changed };
    });
  }
  // The place is looked up at commit time, since the chips leave out duplicates and their order on
  // screen is no index into the list. A chip's remove button comes through here too, with empty
  // text.
  const rename = (tag: string, text: string) => change((now) => withTagRenamed(now, now.indexOf(tag), text));

  function close(byKey: boolean) {
    if (!byKey) return setTyping(null);
    // The adder is not mounted while a new tag is typed, so React has to render at once for the
    // ref to be set before the focus call. After a blur the focus has already gone elsewhere and
    // is left there.
    flushSync(() => setTyping(null));
    adder.current?.focus();
  }

  return (
    <>
      {[...new Set(tags)].map((tag) =>
        tag === typing ? (
          <TagInput
            key={tag}
            label={`Tag ${tag}`}
            initial={tag}
            onCommit={(text) => rename(tag, text)}
            onClose={close}
          />
        ) : (
          <TagChip key={tag} tag={tag} onChange={() => setTyping(tag)} onRemove={() => rename(tag, '')} />
        ),
      )}
      {typing === '' ? (
        <TagInput
          label="New tag"
          initial=""
          onCommit={(text) => change((now) => withTagAdded(now, text))}
          onClose={close}
        />
      ) : (
        <button type="button" className="edit-tag-adder" ref={adder} onClick={() => setTyping('')}>
          + Add tag
        </button>
      )}
    </>
  );
}

function TagChip({ tag, onChange, onRemove }: { tag: string; onChange(): void; onRemove(): void }) {
  const mask = useMask();
  return (
    <Chip className="edit-tag">
      <button type="button" className="cut" title="Change this tag" aria-label={`Change tag ${tag}`} onClick={onChange}>
        <BlurredText text={mask('tags', tag)} />
      </button>
      <button type="button" title="Remove tag" aria-label={`Remove tag ${tag}`} onClick={onRemove}>
        <Icon of={X} size={12} />
      </button>
    </Chip>
  );
}

interface TagInputProps {
  label: string;
  initial: string;
  onCommit(text: string): void;
  onClose(byKey: boolean): void;
}

function TagInput({ label, initial, onCommit, onClose }: TagInputProps) {
  const { openSop } = useApp().stores;
  const [text, setText] = useState(initial);
  // Enter removes the input, and an input that is removed is also left.
  const ended = useRef(false);

  function end({ commit = true, byKey = false } = {}) {
    if (ended.current) return;
    // Set before the callbacks: closing by key renders synchronously, and the blur of the
    // vanishing input would call this again with `commit` true, which would save what Escape had
    // just given up.
    ended.current = true;
    if (commit) onCommit(text);
    onClose(byKey);
  }

  // An effect event sees the latest text, so the registration below need not be renewed on every
  // key. A flush that is not for leaving does nothing and the field stays open.
  const flush = useEffectEvent((leaving: boolean) => leaving && end());
  const isPending = text.trim() !== initial;
  // Whatever `registerFlush` returns serves as the effect's cleanup. Blanks around an unchanged
  // tag, or blanks alone in a new one, do not count as pending.
  useEffect(() => (isPending ? openSop.registerFlush((leaving) => flush(leaving)) : undefined), [isPending, openSop]);

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    end({ commit: event.key === 'Enter', byKey: true });
  }

  return (
    <input
      className="edit-tag-input"
      aria-label={label}
      placeholder="Tag name"
      value={text}
      // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was just pressed
      autoFocus
      onChange={({ target }) => setText(target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => end()}
    />
  );
}
