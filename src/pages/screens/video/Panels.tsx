// What stands beside the live screen, one at a time: the start form, a choice of procedures, their progress, or how
// the import stopped.

import { Check } from 'lucide-react';
import { type ReactNode, useEffect, useId, useRef } from 'react';
import { HINT_MAX_CHARS, type ImportJob, minuteClock, type ProcedureOffer } from '../../../shared/video-import.ts';
import { countNoun } from '../../rules/video/clocks.ts';
import {
  type ChoiceKind,
  choiceWording,
  facesFoundHint,
  facesToggleLine,
  procedureListModel,
} from '../../rules/video/panels.ts';
import { addedSentence, screenPhase, whyNoProcedure } from '../../rules/video/phases.ts';
import type { StartForm } from '../../state/video.ts';
import { Badge, Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { Checkbox } from '../../ui/Checkbox.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { Progress } from '../../ui/Progress.tsx';
import { ToggleSwitch } from '../../ui/ToggleSwitch.tsx';
import './Panels.css';

/**
 * The label is used twice, as visible text and as the switch's accessible name, so the two cannot
 * drift apart. The caller holds the value and supplies the explanation as children.
 */
function Option(props: { label: string; on: boolean; onChange(on: boolean): void; children: ReactNode }) {
  return (
    <div className="video-option">
      <b>{props.label}</b>
      <ToggleSwitch ariaLabel={props.label} on={props.on} onChange={props.onChange} />
      <p className="muted">{props.children}</p>
    </div>
  );
}

/**
 * The form lives with the caller. setForm takes a whole form, not a change to one field, so an
 * edit must carry the other fields along.
 */
interface StartFormProps {
  job: ImportJob;
  form: StartForm;
  setForm(form: StartForm): void;
  onStart(): void;
}

/**
 * Controlled by its props: each edit spreads the current form and replaces one field, so typing a
 * hint leaves removeFaces and check as they were. The words under the faces switch are worked out
 * from job.faces, and those under the check switch follow its value.
 */
export function VideoStartForm({ job: { faces }, form, setForm, onStart }: StartFormProps) {
  const id = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  // The empty dependency list moves focus once, on mount, so later edits do not pull it back.
  // preventScroll keeps the page from jumping to the field.
  useEffect(() => field.current?.focus({ preventScroll: true }), []);
  return (
    <section className="video-panel">
      <h2>
        <label htmlFor={id}>What should we pull from this?</label>
        <Chip>Optional</Chip>
      </h2>
      <textarea
        id={id}
        ref={field}
        rows={2}
        maxLength={HINT_MAX_CHARS}
        placeholder="e.g. just the part where we reset a password"
        value={form.hint}
        onChange={({ target }) => setForm({ ...form, hint: target.value })}
        onKeyDown={(event) => {
          // Enter alone falls through and makes a new line in the textarea. Only Ctrl+Enter or
          // Cmd+Enter goes on to start.
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
          // Stops the browser from also applying its own action for the key to the text.
          event.preventDefault();
          // Needs no argument, since every keystroke has already put the hint into the caller's
          // form.
          onStart();
        }}
      />
      <Option
        label="Crop out meeting faces"
        on={form.removeFaces}
        onChange={(removeFaces) => setForm({ ...form, removeFaces })}
      >
        {facesToggleLine(faces)} {facesFoundHint(faces)}
      </Option>
      <Option label="Check and blur before sending" on={form.check} onChange={(check) => setForm({ ...form, check })}>
        {form.check ? 'You blur what you choose. Nothing is sent until you continue.' : 'Sent as recorded.'}
      </Option>
    </section>
  );
}

/**
 * selected holds the `i` values of the offers, not their positions in the array. With offers whose
 * `i` is 0 and 3, a selected of [3] ticks the second one.
 */
interface ChoiceProps {
  kind: ChoiceKind;
  hint: string;
  procedures: ProcedureOffer[];
  selected: number[];
  onTick(i: number, isTicked: boolean): void;
  onWrite(): void;
  onSecondary(): void;
}

/**
 * Keeps no ticks itself: onTick reports an offer's `i` and its new state, and the caller passes
 * back a new selected. The write button is disabled while nothing is ticked, but the secondary one
 * stays usable.
 */
export function ProcedureChoicePanel({ kind, hint, procedures, selected, onTick, onWrite, onSecondary }: ChoiceProps) {
  // The wording depends on how many procedures are offered and how many are ticked, so it is
  // worked out again on each render. The title inside the list below is the offer's own and hides
  // this one.
  const { title, line, primary, secondary } = choiceWording(kind, hint, procedures.length, selected.length);
  return (
    <section className="video-panel">
      <h2>{title}</h2>
      <p className="muted">{line}</p>
      <ul className="video-offers">
        {procedures.map(({ i, title, start, end }) => (
          <li key={i}>
            <Checkbox label={title} checked={selected.includes(i)} onChange={(isTicked) => onTick(i, isTicked)} />
            <time className="figure faint">
              {minuteClock(start)}–{minuteClock(end)}
            </time>
          </li>
        ))}
      </ul>
      <footer>
        <Button kind="quiet" onClick={onSecondary}>
          {secondary}
        </Button>
        <Button disabled={selected.length === 0} onClick={onWrite}>
          {primary}
        </Button>
      </footer>
    </section>
  );
}

/**
 * Gives the sentence for an empty list. A finished job gets the reason from whyNoProcedure,
 * because promising that procedures will still appear would then be false; phases other than done
 * and ready share the last sentence.
 */
function noProceduresYet(job: ImportJob): string {
  const phase = screenPhase(job);
  if (phase === 'done') return whyNoProcedure(job);
  return phase === 'ready' ? 'Procedures appear here as they are found.' : 'Finding procedures in what was said.';
}

/**
 * A row's progress is a percentage while the bar is given a fraction, so 45 goes in as 0.45. The
 * heading's badge is left out at zero, where the sentence from noProceduresYet stands instead of
 * the list.
 */
export function ProceduresCard({ job }: { job: ImportJob }) {
  const rows = procedureListModel(job);
  return (
    <section className="video-panel">
      <h2>Procedures {rows.length > 0 && <Badge>{rows.length}</Badge>}</h2>
      {rows.length === 0 && <p className="faint">{noProceduresYet(job)}</p>}
      {rows.length > 0 && (
        <ol className="video-procedures">
          {rows.map(({ key, title, status, progress }) => (
            <li key={key}>
              <b className="cut" title={title}>
                {title}
              </b>
              <span className="muted">{status}</span>
              <Progress value={progress / 100} label={`${title}: written so far`} />
            </li>
          ))}
        </ol>
      )}
    </section>
  );
}

/**
 * Drawn by SidePanel in the paused phase, to show what a new try can build on.
 */
export function KeptCard({ job }: { job: ImportJob }) {
  // A job without kept counts as zero screens and zero blurs, so neither of those chips is drawn.
  const { screens = 0, blurs = 0 } = job.kept ?? {};
  // A zero count becomes an empty string, which filter(Boolean) drops below. With 3 screens and 0
  // blurs, the screens chip and the sentence about what was added remain. The text also serves as
  // the React key, so the facts must differ from one another.
  const facts = [
    screens > 0 ? `${countNoun(screens, 'screen')} checked` : '',
    blurs > 0 ? `${countNoun(blurs, 'blur')} kept` : '',
    addedSentence(job, 'Nothing added yet'),
  ];
  return (
    <section className="video-panel">
      <h2>Kept for Try again</h2>
      <ErrorLine error={job.error} />
      <p className="video-facts">
        {facts.filter(Boolean).map((fact) => (
          <Chip key={fact}>
            <Icon of={Check} size={11} stroke={2} />
            {fact}
          </Chip>
        ))}
      </p>
    </section>
  );
}

/**
 * Any state other than cancelled is headed as unfinished. The closing line comes from
 * addedSentence, which is handed the wording for a job that added nothing.
 */
export function EndedCard({ job }: { job: ImportJob }) {
  return (
    <section className="video-panel">
      <h2>{job.state === 'cancelled' ? 'Cancelled' : 'Didn’t finish'}</h2>
      <ErrorLine error={job.error} />
      <p className="muted">{addedSentence(job, 'Nothing was added to your library.')}</p>
    </section>
  );
}
