// Asks how a process is to be exported. Every choice but the name is remembered for the next time.

import { useId, useState } from 'react';
import { type ExportFormat, FORMATS } from '../../../shared/export.ts';
import { isOneOf } from '../../../shared/plain.ts';
import type { Preferences } from '../../../shared/preferences.ts';
import { SIGNOFF_KINDS } from '../../../shared/requests/processes.ts';
import { useApp } from '../../commands/context.ts';
import { exportSignoff } from '../../commands/process/export.ts';
import { changeSettings } from '../../commands/settings.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { Field } from '../../ui/Field.tsx';
import { Segmented } from '../../ui/Segmented.tsx';
import { Select } from '../../ui/Select.tsx';
import { ToggleSwitch } from '../../ui/ToggleSwitch.tsx';
import { ChoiceCard } from '../export/ChoiceCard.tsx';
import { ExportUnderWay } from '../export/ExportUnderWay.tsx';
import { FormatIcon } from '../export/FormatIcon.tsx';
import { useExportLanguages } from '../export/use-export-languages.ts';
import './SignoffExportDialog.css';

/**
 * Lets the user choose what to export, in which format and language, and starts the export. The
 * settings store holds the choices: each control writes its preference through `remember`, and the
 * new value returns through the store and rememberedIn to be drawn. Only the name in `forWhom` and
 * the last refusal are local state. `run` gathers all of it for exportSignoff, then closes the
 * dialog or shows the error. While the overlays store has news of a process export, ExportUnderWay
 * stands in the dialog's place.
 */
const KINDS = [
  { value: 'sheet', label: 'Signoff sheet' },
  { value: 'package', label: 'Full package' },
] as const;

const KIND_NOTES = Object.freeze({
  sheet: 'Just the fillable checklist for this process.',
  package: 'The signoff sheet followed by every SOP in this process, as one document.',
});

/**
 * The cards appear in this order. `value` is matched against the chosen format, while `name` and
 * `description` go on to ChoiceCard unchanged, so their keys must be props of that card.
 */
const SIGNOFF_FORMATS: { value: ExportFormat; name: string; description: string }[] = [
  { value: 'docx', name: 'Word (.docx)', description: 'Tick the boxes and type right in Word, then save.' },
  { value: 'pdf', name: 'PDF (.pdf)', description: 'Tick the boxes and type right in the PDF, then save.' },
  { value: 'html', name: 'Web page (.html)', description: 'Print it blank to fill by hand, or fill in a browser.' },
  {
    value: 'md',
    name: 'Markdown (.md)',
    description: 'Plain text with a folder of pictures, for wikis and docs tools. No logo or colours.',
  },
];

/**
 * Completes the text of the export button, as in 'Export PDF' or 'Export full package (PDF)'.
 * Being a Record over ExportFormat, it will not compile when a format has no noun.
 */
const NOUNS: Record<ExportFormat, string> = { docx: 'Word', pdf: 'PDF', html: 'web page', md: 'Markdown' };

/**
 * Turns stored preferences into values the dialog can rely on. A format or mode that is absent or
 * not in its list becomes 'docx' or 'sheet', an empty language becomes 'en', and the folder opens
 * only for exactly `true`.
 */
const rememberedIn = (prefs: Preferences) => ({
  format: isOneOf(FORMATS, prefs.processExportFormat) ? prefs.processExportFormat : 'docx',
  mode: isOneOf(SIGNOFF_KINDS, prefs.processExportMode) ? prefs.processExportMode : 'sheet',
  lang: prefs.processExportLang || 'en',
  openFolder: prefs.processExportOpenFolder === true,
});

export function SignoffExportDialog({ onClose }: { onClose(): void }) {
  const app = useApp();
  const { format, mode, lang, openFolder } = rememberedIn(useStore(app.stores.settings, ({ prefs }) => prefs));
  // Kept here and not among the preferences, so a name given for one export does not turn up in
  // the next dialog.
  const [forWhom, setForWhom] = useState('');
  // A long export may end while nobody looks, and a toast is gone soon.
  const [refusal, setRefusal] = useState<string>();
  const news = useStore(app.stores.overlays, ({ exporting }) => exporting.process);
  const isPackage = mode === 'package';
  const remember = (choice: Preferences) => changeSettings(app, choice);

  // Closes the dialog only when the export went well. On a refusal it stays open with the error,
  // and the name and choices are still there for another try.
  async function run() {
    // The language goes along only with a full package. For a sheet `isPackage && { lang }` is
    // false, and spreading false adds no key at all.
    const choice = { forWhom: forWhom.trim(), format, mode, openFolder, ...(isPackage && { lang }) };
    const reply = await exportSignoff(app, choice);
    if (reply.ok) onClose();
    else setRefusal(reply.error);
  }

  const buttons = (
    <>
      <Button onClick={onClose}>Cancel</Button>
      <Button kind="ink" onClick={run}>
        {isPackage ? `Export full package (${NOUNS[format]})` : `Export ${NOUNS[format]}`}
      </Button>
    </>
  );
  // This return has to come after all the hooks above, because React needs the same hooks on every
  // render. The component stays mounted meanwhile, so the typed name and any refusal are still
  // there when the news is gone.
  if (news) return <ExportUnderWay kind="process" news={news} onClose={onClose} />;
  return (
    <Dialog
      className="signoff-dialog"
      title="Export signoff sheet"
      error={refusal}
      buttons={buttons}
      onCancel={onClose}
    >
      <div className="signoff-columns">
        <div>
          <b>What to export</b>
          <Segmented
            label="What to export"
            options={KINDS}
            value={mode}
            onChange={(processExportMode) => remember({ processExportMode })}
          />
          <p>{KIND_NOTES[mode]}</p>
          <Field
            label="For (optional)"
            placeholder="Who this sheet is for — e.g. the new hire"
            maxLength={120}
            data-autofocus
            value={forWhom}
            onChange={setForWhom}
            onKeyDown={(event) => {
              // Other keys are left to the field, so typing goes on as usual.
              if (event.key !== 'Enter') return;
              // The same press would go on to the button that has the focus next.
              event.preventDefault();
              // An event handler cannot wait for the promise; `void` marks that it is left to run
              // on its own.
              void run();
            }}
          />
          <p>Prints as a “For:” line on the sheet and is added to the file name. Leave blank to fill it in by hand.</p>
          {isPackage && (
            <LanguageChoice lang={lang} onChange={(processExportLang) => remember({ processExportLang })} />
          )}
          <div className="signoff-switch">
            <b className="grow">Open the folder after export</b>
            <ToggleSwitch
              ariaLabel="Open the folder after export"
              on={openFolder}
              onChange={(processExportOpenFolder) => remember({ processExportOpenFolder })}
            />
          </div>
          <p>Reveal the exported file in Finder / File Explorer.</p>
        </div>
        <FormatChoice format={format} onChange={(processExportFormat) => remember({ processExportFormat })} />
      </div>
    </Dialog>
  );
}

/**
 * The list of languages is read in here and not in the dialog, so that hook runs only while a full
 * package is chosen.
 */
function LanguageChoice({ lang, onChange }: { lang: string; onChange(code: string): void }) {
  return (
    <>
      <b>Language</b>
      <Select label="Language" options={useExportLanguages()} value={lang} onChange={onChange} />
      <p>Each SOP in the package is exported in this language. The signoff sheet stays as written.</p>
    </>
  );
}

function FormatChoice({ format, onChange }: { format: ExportFormat; onChange(format: ExportFormat): void }) {
  // One id shared by all the cards ties them together as a single group, and keeps them apart from
  // radio buttons elsewhere on the page.
  const group = useId();
  return (
    <div role="radiogroup" aria-label="Format">
      <b>Format</b>
      {SIGNOFF_FORMATS.map(({ value, ...words }) => (
        <ChoiceCard
          key={value}
          group={group}
          picture={<FormatIcon format={value} />}
          chosen={value === format}
          onChoose={() => onChange(value)}
          {...words}
        />
      ))}
    </div>
  );
}
