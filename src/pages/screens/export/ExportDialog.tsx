// Collects the choices of an export. Each is kept in the preferences at once, so the dialog opens as it was left.

import { X } from 'lucide-react';
import { useId } from 'react';
import { type ExportFormat, type ExportTemplate, FORMATS, TEMPLATES } from '../../../shared/export.ts';
import { useApp } from '../../commands/context.ts';
import { exportSop } from '../../commands/export.ts';
import { changeSettings } from '../../commands/settings.ts';
import { type ExportChoices, exportChoicesOf, FORMAT_WORDS, hintsLine } from '../../rules/export-choices.ts';
import type { ExportTarget } from '../../state/overlays.ts';
import { useStore } from '../../state/store.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Modal } from '../../ui/Modal.tsx';
import { Select } from '../../ui/Select.tsx';
import { ToggleSwitch } from '../../ui/ToggleSwitch.tsx';
import { ChoiceCard } from './ChoiceCard.tsx';
import { ExportUnderWay } from './ExportUnderWay.tsx';
import { FormatIcon } from './FormatIcon.tsx';
import { TemplatePreview } from './TemplatePreview.tsx';
import { useExportLanguages } from './use-export-languages.ts';
import '../../ui/Dialog.css';
import './ExportDialog.css';

/**
 * Spread into a ChoiceCard, so the field names must stay those of the card's props.
 */
type Words = { name: string; description: string };

/**
 * The record must have an entry for every template, so a new one does not compile until it is
 * described here. The order on screen comes from TEMPLATES, not from this table.
 */
const EXPORT_TEMPLATES: Record<ExportTemplate, Words> = {
  standard: {
    name: 'Standard',
    description: 'Illustrated walkthrough — one step per row with a full-width screenshot. Best for detailed how-tos.',
  },
  'two-column': {
    name: 'Two-column',
    description: 'Compact cards: instruction on the left, screenshot on the right. Great as a quick reference.',
  },
  quadrant: {
    name: 'Quadrant',
    description: 'Four steps per page in a 2×2 grid. The most condensed layout — fits long SOPs on fewer pages.',
  },
};

/**
 * Looked up by format in FormatColumn. The wording on the export button does not come from here
 * but from FORMAT_WORDS.
 */
const EXPORT_FORMATS: Record<ExportFormat, Words> = {
  html: { name: 'HTML Document', description: 'Self-contained web page' },
  pdf: { name: 'PDF Document', description: 'Print-ready document' },
  docx: { name: 'Word (.docx)', description: 'Editable Word document' },
  md: { name: 'Markdown', description: 'Plain text and a pictures folder' },
};

interface ColumnProps {
  choices: ExportChoices;
  /**
   * Takes only the fields that change, for example { exportFormat: 'pdf' }. They go to the
   * settings as they are, so their names must be those of the preferences.
   */
  choose(change: Partial<ExportChoices>): void;
}

/**
 * Shows one of two dialogs, depending on whether the store holds news of a running SOP export.
 * Starting an export therefore needs no step here: when the news appears, the choices give way to
 * the progress, and when it is gone while the dialog is open, they return. Opened again during an
 * export, it shows the progress at once.
 */
export default function ExportDialog({ target }: { target: ExportTarget }) {
  const { overlays } = useApp().stores;
  const news = useStore(overlays, ({ exporting }) => exporting.sop);
  if (!news) return <Choices target={target} />;
  return <ExportUnderWay kind="sop" news={news} onClose={() => overlays.close('export')} />;
}

/**
 * Holds no state of its own. The choices are worked out from the preferences and the target's
 * language on each render, and a change goes to the settings and comes back through the store.
 * Both columns thus see the same values, and the export button hands over exactly what is on
 * screen.
 */
function Choices({ target }: { target: ExportTarget }) {
  const app = useApp();
  const titleId = useId();
  const prefs = useStore(app.stores.settings, (settings) => settings.prefs);
  const choices = exportChoicesOf(prefs, target.language);
  const choose: ColumnProps['choose'] = (change) => changeSettings(app, change);
  const close = () => app.stores.overlays.close('export');
  // Only an explicit false in stepHintsGenerate counts as off, so a preference that was never set
  // counts as on. A refusal takes the place of the note in the footer, while the export button
  // stays usable for another try.
  return (
    <Modal className="dialog export-dialog" aria-labelledby={titleId} onCancel={close}>
      <header className="export-head">
        <h2 className="dialog-title" id={titleId}>
          Export
        </h2>
        <IconButton icon={X} label="Close" onClick={close} />
      </header>
      <div className="export-columns">
        <TemplateColumn choices={choices} choose={choose} generatesHints={prefs.stepHintsGenerate !== false} />
        <FormatColumn choices={choices} choose={choose} />
      </div>
      <footer className="export-foot">
        {target.refusal ? (
          <ErrorLine error={target.refusal} />
        ) : (
          <p className="export-note">
            {choices.exportFormat === 'md'
              ? 'A .md file, with its pictures in a new folder beside it'
              : 'Exported documents include all screenshots and formatting'}
          </p>
        )}
        <Button kind="ink" size="large" data-autofocus onClick={() => exportSop(app, target, choices)}>
          Export {FORMAT_WORDS[choices.exportFormat]}
        </Button>
      </footer>
    </Modal>
  );
}

/**
 * Markdown has no use for a template, but the stored one is left alone: its card stays marked
 * while disabled, and applies again once another format is chosen. With exportFormat 'md' and
 * exportTemplate 'quadrant', going back to 'pdf' gives a quadrant PDF.
 */
function TemplateColumn({ choices, choose, generatesHints }: ColumnProps & { generatesHints: boolean }) {
  const isMarkdown = choices.exportFormat === 'md';
  // The shared group name makes the cards one radio group, apart from the format cards, which have
  // their own.
  const card = (template: ExportTemplate) => (
    <ChoiceCard
      key={template}
      group="export-template"
      picture={<TemplatePreview template={template} />}
      {...EXPORT_TEMPLATES[template]}
      chosen={template === choices.exportTemplate}
      disabled={isMarkdown}
      onChoose={() => choose({ exportTemplate: template })}
    />
  );
  // Markdown disables the cards only. The switch for step hints stays usable with every format.
  return (
    <fieldset className="export-column">
      <legend>Template style</legend>
      {isMarkdown && (
        <p className="export-note">Templates and branding (logo, colour, banner text) don’t apply to Markdown.</p>
      )}
      {TEMPLATES.map(card)}
      <SwitchRow
        label="Include step hints"
        line={hintsLine(generatesHints)}
        on={choices.exportHints}
        onChange={(exportHints) => choose({ exportHints })}
      />
    </fieldset>
  );
}

/**
 * The language list comes from a hook that is called in the middle of the markup. It must run on
 * every render, so the Select cannot be put behind a condition, nor an early return placed before
 * it, without first moving that call to the top.
 */
function FormatColumn({ choices, choose }: ColumnProps) {
  return (
    <fieldset className="export-column">
      <legend>Format</legend>
      {FORMATS.map((format) => (
        <ChoiceCard
          key={format}
          group="export-format"
          picture={<FormatIcon format={format} />}
          {...EXPORT_FORMATS[format]}
          chosen={format === choices.exportFormat}
          onChoose={() => choose({ exportFormat: format })}
        />
      ))}
      <div className="export-row">
        <b className="grow">Language</b>
        <Select
          label="Language"
          value={choices.exportLang}
          options={useExportLanguages()}
          onChange={(exportLang) => choose({ exportLang })}
        />
      </div>
      <SwitchRow
        label="Include changelog"
        line="The version-history table at the end of the document."
        on={choices.exportChangelog}
        onChange={(exportChangelog) => choose({ exportChangelog })}
      />
      <SwitchRow
        label="Open the folder after export"
        line="Reveal the exported file in Finder / File Explorer."
        on={choices.exportOpenFolder}
        onChange={(exportOpenFolder) => choose({ exportOpenFolder })}
      />
    </fieldset>
  );
}

interface SwitchRowProps {
  label: string;
  line: string;
  on: boolean;
  /**
   * Gets the new state and not an event, so a caller can put it straight into the change it
   * stores.
   */
  onChange(on: boolean): void;
}

/**
 * What is left in control is on and onChange, which go to the ToggleSwitch under the same names; a
 * prop added to the row would be passed on too. The label is used twice, as the visible text and
 * as the switch's accessible name, because the two are not tied together in the markup.
 */
function SwitchRow({ label, line, ...control }: SwitchRowProps) {
  return (
    <div className="export-row">
      <div className="grow">
        <b>{label}</b>
        <p className="export-note">{line}</p>
      </div>
      <ToggleSwitch ariaLabel={label} {...control} />
    </div>
  );
}
