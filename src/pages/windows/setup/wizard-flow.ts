// Which step of the setup shows, and what its buttons do. One thing runs at a time, so a double press asks once.

import type { createSetupBridge } from '../../../shared/bridge-objects.ts';
import type { Clock } from '../../../shared/clock.ts';
import { createStore } from '../../state/store.ts';

/**
 * Keeps the setup's state in one store and returns that store together with the actions that move
 * it. The path runs from welcome through events, access and screen, and each arrival first checks
 * whether the permission is already on. `engage` asks for a permission or opens Settings, `goOn`
 * moves to the next step, and the last `goOn` hands over to the app. `set` is held back from the
 * returned object, so outside code changes the state only through these actions.
 */
export const PERMISSIONS = ['events', 'access', 'screen'] as const;

const SHOW_GRANTED_MS = 900;
const SETTINGS_OPEN_MS = 350;

export type Permission = (typeof PERMISSIONS)[number];
export type SetupBridge = ReturnType<typeof createSetupBridge>;
export type WizardFlow = ReturnType<typeof createWizard>;

export interface WizardState {
  step: 'welcome' | Permission | 'restart';
  /** Null until the system has been asked, or found to have said yes already. */
  after: 'just-granted' | 'pre-granted' | null;
  /**
   * True from the start of an action wrapped in `alone` until it settles. reopenSettings and
   * restart leave it untouched.
   */
  busy: boolean;
  error: string | null;
}

/**
 * Counts from one: events 1, access 2, screen 3.
 */
export const numberOf = (step: Permission): number => PERMISSIONS.indexOf(step) + 1;

export function createWizard(bridge: SetupBridge, clock: Pick<Clock, 'sleep'>) {
  const { set, ...store } = createStore<WizardState>({ step: 'welcome', after: null, busy: false, error: null });
  const checks = {
    events: bridge.checkAppleEventsStatus,
    access: bridge.checkAccessibilityStatus,
    screen: bridge.checkScreenRecordingStatus,
  };
  // Rejects when the check itself fails. advanceTo reads that as not granted, while onceGranted
  // lets it through to `alone`, which ends the action without an error text.
  const isGranted = async (step: Permission) => (await checks[step]()).status === 'granted';

  /** A request that fails only gives the button back. */
  const alone = (work: () => Promise<unknown>) => async () => {
    // The flag is read and set before the first await, so a second press finds it already up.
    if (store.get().busy) return;
    set({ busy: true, error: null });
    await work().catch(() => {});
    set({ busy: false });
  };

  // The step and `after` are set together once the check has answered, so the old step stays up
  // meanwhile and the new one opens in the right half.
  async function advanceTo(step: Permission) {
    set({ step, after: (await isGranted(step).catch(() => false)) ? 'pre-granted' : null });
  }

  // A denial leaves `after` null, so the asking half stays with the error in it. The pause counts
  // as part of the action, so busy holds until the next step shows.
  async function askForEvents() {
    const { granted } = await bridge.engageAppleEventsPermission();
    if (!granted) return set({ error: 'That permission got denied. Click 1 to try again.' });
    set({ after: 'just-granted' });
    await clock.sleep(SHOW_GRANTED_MS);
    await advanceTo('access');
  }

  // Here 'just-granted' means only that Settings were asked to open; onceGranted checks the
  // permission later. A failed request is swallowed, so the wait and the change of half still
  // follow.
  async function openSettings(engage: () => Promise<unknown>) {
    await engage().catch(() => {});
    await clock.sleep(SETTINGS_OPEN_MS);
    set({ after: 'just-granted' });
  }

  // Asks the system afresh at each press. If screen recording is still off, the advice ends with
  // “then click 3 again.”
  async function onceGranted(step: Permission, goOn: () => Promise<unknown>) {
    if (await isGranted(step)) return goOn();
    const advice = `Try flipping it in System Settings, then click ${numberOf(step)} again.`;
    set({ error: `Looks like the permission toggle isn't on yet. ${advice}` });
  }

  return {
    ...store,
    begin: alone(() => advanceTo('events')),
    engage: {
      events: alone(askForEvents),
      access: alone(() => openSettings(bridge.engageAccessibilityPermission)),
      screen: alone(() => openSettings(bridge.engageScreenCapturePermission)),
    },
    goOn: {
      events: alone(() => advanceTo('access')),
      access: alone(() => onceGranted('access', () => advanceTo('screen'))),
      screen: alone(() => onceGranted('screen', bridge.continueToApp)),
    },
    // Every step but 'access' leads to the screen recording pane; Wizard does not offer this
    // button for 'events'.
    reopenSettings: (step: Permission) =>
      bridge.openPrivacySettings(step === 'access' ? 'accessibility' : 'screenRecording'),
    // Not wrapped in `alone`, so an action still running does not block it. The step changes
    // first, so the notice is up while the relaunch is asked for.
    restart() {
      set({ step: 'restart' });
      bridge.relaunchApp().catch(() => {});
    },
  };
}
