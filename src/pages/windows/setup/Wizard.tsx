// Draws the step of the moment.

import { ArrowRight, Check, Lock, Play, RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { useStore } from '../../state/store.ts';
import { Button, type ButtonProps } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { Logo, PromptPreview, SettingsPreview } from './Previews.tsx';
import { numberOf, PERMISSIONS, type Permission, type WizardFlow } from './wizard-flow.ts';
import './Wizard.css';

/**
 * Renders the wizard's store and turns clicks into its actions, keeping no state of its own.
 * Wizard chooses by step between the welcome, the restart notice and PermissionStep.
 * PermissionStep shows Before while `after` is null and After from then on. Before calls the
 * step's `engage` action and After its `goOn` action. The words and the sketch for each permission
 * sit in one table, under the same keys that the flow uses for its steps.
 */
const STEPS = {
  events: {
    heading: 'Detect your active window.',
    subtitle: 'So Ostrel can capture just one window — not your whole screen, not other apps.',
    preview: <PromptPreview />,
    privacy:
      'Ostrel reads the window’s title and size. Never what’s inside, never your keystrokes, never your clipboard.',
    button: ['Ask macOS', 'Just a moment…'],
  },
  access: {
    heading: 'Use your capture shortcut from anywhere.',
    subtitle: 'So Ostrel can hear your shortcut even when another app is in front.',
    preview: <SettingsPreview pane="Accessibility" calledIt="Accessibility" />,
    privacy: 'Ostrel only listens for the one shortcut you set. Nothing else.',
    button: ['Open System Settings', 'Opening Settings…'],
  },
  screen: {
    heading: 'Capture your screen.',
    subtitle: 'Ostrel turns your screenshots into structured documentation.',
    preview: <SettingsPreview pane="Screen & System Audio Recording" calledIt="Screen Recording" />,
    privacy: 'Ostrel only captures when you press your shortcut. Captures stay on this Mac until you submit a session.',
    button: ['Allow Screen Recording', 'Opening Settings…'],
  },
};

interface StepProps {
  wizard: WizardFlow;
  step: Permission;
}

/** The hints call the main button by the number that it wears. */
function MainButton({ mark, children, ...button }: ButtonProps & { mark: ReactNode }) {
  // autoFocus puts the keyboard on each newly mounted main button, so Enter works at every stage.
  // The spread comes last, so a caller's props win over the defaults set here.
  return (
    <Button kind="ink" size="large" className="wizard-button" autoFocus {...button}>
      <span className="wizard-button-words">
        <span className="wizard-mark" aria-hidden>
          {mark}
        </span>
        {children}
        <Icon of={ArrowRight} />
      </span>
    </Button>
  );
}

/**
 * The error line sits above the button because a refused request leaves the user in this half,
 * where the same button asks again.
 */
function Before({ wizard, step }: StepProps) {
  const { busy, error } = useStore(wizard);
  // The button's pair is its label at rest and its words while busy. `busy && working` passes
  // false or those words, so one prop carries both the state and the text.
  const {
    subtitle,
    preview,
    privacy,
    button: [label, working],
  } = STEPS[step];
  return (
    <>
      <p className="wizard-subtitle">{subtitle}</p>
      {preview}
      <p className="wizard-privacy muted">
        <Icon of={Lock} size={14} />
        {privacy}
      </p>
      <ErrorLine error={error} />
      <MainButton mark={numberOf(step)} busy={busy && working} onClick={wizard.engage[step]}>
        {label}
      </MainButton>
    </>
  );
}

function After({ wizard, step }: StepProps) {
  const { after, error } = useStore(wizard);
  const number = numberOf(step);
  // This state needs no button: the flow shows it for 900 ms and then moves on to the next step by
  // itself.
  if (step === 'events' && after === 'just-granted') {
    return (
      <p className="wizard-granted" role="status">
        <Icon of={Check} size={20} stroke={2} />
        Granted
      </p>
    );
  }
  // For 'access' the number is 2, so a permission found on beforehand reads “Already on. Click 2
  // to continue.”, and one just sent to Settings reads “Switched on? Click 2 to continue.”
  const hint = `${after === 'pre-granted' ? 'Already on.' : 'Switched on?'} Click ${number} to continue.`;
  // An error takes the place of the hint, since its text already says what to do and which number
  // to click.
  return (
    <>
      {error ? <ErrorLine error={error} /> : <p className="wizard-subtitle">{hint}</p>}
      <MainButton mark={number} onClick={wizard.goOn[step]}>
        Continue
      </MainButton>
      <div className="wizard-others">
        {step !== 'events' && (
          <Button kind="quiet" icon={RotateCw} onClick={() => wizard.reopenSettings(step)}>
            Open System Settings again
          </Button>
        )}
        {step === 'screen' && (
          <Button kind="quiet" icon={RotateCw} onClick={wizard.restart}>
            Restart Ostrel
          </Button>
        )}
      </div>
    </>
  );
}

function PermissionStep({ wizard, step }: StepProps) {
  // 'just-granted' and 'pre-granted' both count as after; only After itself tells them apart.
  const isAfter = useStore(wizard, ({ after }) => after !== null);
  // On 'access' (2) the bar for 'events' (1) is done, its own is active, and the one for 'screen'
  // (3) has neither class. The key on `main` rebuilds it for each step. Without it, two granted
  // steps in a row would reuse the same After and its button, and autoFocus would not fire again.
  return (
    <>
      <header className="wizard-progress">
        {PERMISSIONS.map((other) => (
          <i key={other} className={classes(other === step && 'active', numberOf(other) < numberOf(step) && 'done')} />
        ))}
        <span className="faint">
          Step {numberOf(step)} of {PERMISSIONS.length}
        </span>
      </header>
      <main className="wizard" key={step}>
        <h1>{STEPS[step].heading}</h1>
        {isAfter ? <After wizard={wizard} step={step} /> : <Before wizard={wizard} step={step} />}
      </main>
    </>
  );
}

export function Wizard({ wizard }: { wizard: WizardFlow }) {
  const step = useStore(wizard, (state) => state.step);
  // This step offers no buttons: the flow sets it just before it asks for the relaunch.
  if (step === 'restart') {
    return (
      <main className="wizard">
        <h1>Getting ready.</h1>
        <p className="wizard-dots" aria-hidden>
          <i />
          <i />
          <i />
        </p>
      </main>
    );
  }
  // With 'restart' and 'welcome' ruled out, the step's type narrows to a Permission, which
  // PermissionStep requires.
  if (step !== 'welcome') return <PermissionStep wizard={wizard} step={step} />;
  return (
    <main className="wizard">
      <Logo size={88} />
      <h1 className="wizard-wordmark">Ostrel</h1>
      <p className="wizard-subtitle">Three quick permissions and you'll be turning workflows into documentation.</p>
      <MainButton mark={<Icon of={Play} size={10} filled />} onClick={wizard.begin}>
        Begin Setup
      </MainButton>
    </main>
  );
}
