// The top of the sheet while it is edited: title, facts and overview.

import { useState } from 'react';
import { BLANK_TITLE } from '../../../shared/manifest.ts';
import { useApp } from '../../commands/context.ts';
import { longLocalDate } from '../../rules/dates.ts';
import { Fact, Overview, SheetFacts, SheetTitle } from '../../sheet/Sheet.tsx';
import type { EditorApi } from '../../state/open-sop/edit-session.ts';
import { useMask } from '../blur/use-shown.ts';
import { InlineTextField } from './InlineTextField.tsx';
import { Tags } from './Tags.tsx';
import { useOpenDoc } from './use-open-doc.ts';

interface HeadProps {
  edit: EditorApi;
}

export function EditableTitle({ edit }: HeadProps) {
  const { openSop } = useApp().stores;

  /** The file keeps its title when a blank one is saved, so the sheet must not go on showing none. */
  function refillWhenBlank() {
    const { activeDoc: doc, storedTitle } = openSop.get();
    if (doc && !doc.title.trim() && openSop.takesEdits()) openSop.amend({ ...doc, title: storedTitle });
  }

  return (
    <SheetTitle>
      <InlineTextField
        label="Title"
        path="title"
        placeholder={BLANK_TITLE}
        read={(doc) => doc.title}
        onChange={(title, phrase) => edit.patchDoc({ title }, phrase)}
        onLeave={refillWhenBlank}
        autoFocus={openSop.get().focusTitle}
        selectOnFocus
      />
    </SheetTitle>
  );
}

export function EditableFacts({ edit }: HeadProps) {
  const createdAt = useOpenDoc((doc) => doc.created_at) ?? '';
  const version = useOpenDoc((doc) => doc.version) || '1.0';
  const tags = useOpenDoc((doc) => doc.tags) ?? [];
  const oneLine = { multiline: false, className: 'edit-fact' };
  return (
    <SheetFacts>
      <Fact label="Author">
        <InlineTextField
          {...oneLine}
          label="Author"
          placeholder="Name"
          read={(doc) => doc.author}
          onChange={(author, phrase) => edit.patchDoc({ author }, phrase)}
        />
      </Fact>
      <Fact label="Dept">
        <InlineTextField
          {...oneLine}
          label="Department"
          placeholder="Department"
          read={(doc) => doc.department}
          onChange={(department, phrase) => edit.patchDoc({ department }, phrase)}
        />
      </Fact>
      <Fact label="Created">
        <DateField stamp={createdAt} onChange={(created_at) => edit.patchDoc({ created_at }, 'created_at')} />
      </Fact>
      <Fact label="Version">
        <span className="sheet-version" title="Managed automatically — use “+ Version” to advance">
          v{version}
        </span>
      </Fact>
      <Fact label="Tags">
        <Tags tags={tags} edit={edit} />
      </Fact>
    </SheetFacts>
  );
}

/** At rest it reads as on the read page; the browser's own date field shows while it has the focus. */
function DateField({ stamp, onChange }: { stamp: string; onChange(stamp: string): void }) {
  const [day = ''] = stamp.split('T');
  // The file keeps its date when none is given, so an emptied field is no edit and fills again when it is left.
  const [emptied, setEmptied] = useState(false);

  function change(chosen: string) {
    setEmptied(chosen === '');
    if (chosen) onChange(`${chosen}T00:00:00`);
  }

  return (
    <span className="edit-date edit-fact">
      <input
        type="date"
        aria-label="Date created"
        max="9999-12-31"
        value={emptied ? '' : day}
        onChange={({ target }) => change(target.value)}
        onBlur={() => setEmptied(false)}
        onClick={({ currentTarget }) => currentTarget.showPicker()}
      />
      <span aria-hidden>{longLocalDate(day) || <span className="faint">Date</span>}</span>
    </span>
  );
}

export function EditableOverview({ edit }: HeadProps) {
  const overview = useOpenDoc((doc) => doc.overview) ?? '';
  const mask = useMask();
  return (
    <Overview>
      <div className="edit-overview">
        {/* A text area cannot mark its lines, so an unseen twin behind it carries the marker. */}
        <div aria-hidden>{overview && <span className="sheet-marked">{mask('overview', overview)}</span>}</div>
        <InlineTextField
          label="Overview"
          path="overview"
          placeholder="Add an overview of this procedure"
          read={(doc) => doc.overview}
          onChange={(overview, phrase) => edit.patchDoc({ overview }, phrase)}
        />
      </div>
    </Overview>
  );
}
