// The top of the sheet while it is edited: title, facts and overview.

import { useApp } from '../app/context.ts';
import { longLocalDate } from '../reader/dates.ts';
import { Fact, Facts, Overview, SheetTitle } from '../reader/Sheet.tsx';
import type { EditorApi } from './edit-session.ts';
import { InlineTextField } from './InlineTextField.tsx';
import type { EditorDoc } from './steps.ts';
import { Tags } from './Tags.tsx';

interface HeadProps {
  doc: EditorDoc;
  edit: EditorApi;
}

export function EditableTitle({ doc, edit }: HeadProps) {
  const { openSop } = useApp().stores;

  /** The file keeps its title when a blank one is saved, so the sheet must not go on showing none. */
  function refillWhenBlank() {
    const { storedTitle } = openSop.get();
    edit.patchDoc(({ title }) => (title.trim() || title === storedTitle ? null : { title: storedTitle }), true);
  }

  return (
    <SheetTitle>
      <InlineTextField
        label="Title"
        placeholder="Untitled SOP"
        value={doc.title}
        onChange={(title) => edit.patchDoc({ title }, true)}
        onLeave={refillWhenBlank}
        autoFocus={openSop.get().focusTitle}
        selectOnFocus
      />
    </SheetTitle>
  );
}

export function EditableFacts({ doc, edit }: HeadProps) {
  const oneLine = { multiline: false, className: 'edit-fact' };
  return (
    <Facts>
      <Fact label="Author">
        <InlineTextField
          {...oneLine}
          label="Author"
          placeholder="Name"
          value={doc.author}
          onChange={(author) => edit.patchDoc({ author }, true)}
        />
      </Fact>
      <Fact label="Dept">
        <InlineTextField
          {...oneLine}
          label="Department"
          placeholder="Department"
          value={doc.department}
          onChange={(department) => edit.patchDoc({ department }, true)}
        />
      </Fact>
      <Fact label="Created">
        <DateField stamp={doc.created_at} onChange={(created_at) => edit.patchDoc({ created_at }, true)} />
      </Fact>
      <Fact label="Version">
        <span className="sheet-version" title="Managed automatically">
          v{doc.version || '1.0'}
        </span>
      </Fact>
      <Fact label="Tags">
        <Tags tags={doc.tags} edit={edit} />
      </Fact>
    </Facts>
  );
}

/** At rest it reads as on the read page; the browser's own date field shows while it has the focus. */
function DateField({ stamp, onChange }: { stamp: string; onChange(stamp: string): void }) {
  const [day = ''] = stamp.split('T');
  return (
    <span className="edit-date edit-fact">
      <input
        type="date"
        aria-label="Date created"
        max="9999-12-31"
        value={day}
        onChange={({ target }) => onChange(target.value && `${target.value}T00:00:00`)}
        onClick={({ currentTarget }) => currentTarget.showPicker()}
      />
      <span aria-hidden>{longLocalDate(day) || <span className="faint">Date</span>}</span>
    </span>
  );
}

export function EditableOverview({ doc, edit }: HeadProps) {
  return (
    <Overview>
      <div className="edit-overview">
        {/* A text area cannot mark its lines, so an unseen twin behind it carries the marker. */}
        <div aria-hidden>{doc.overview && <span className="sheet-marked">{doc.overview}</span>}</div>
        <InlineTextField
          label="Overview"
          placeholder="Add an overview of this procedure"
          value={doc.overview}
          onChange={(overview) => edit.patchDoc({ overview }, true)}
        />
      </div>
    </Overview>
  );
}
