// The three permissions that capturing needs on macOS: for each, a probe that makes the system ask, and one that reports.
// On every other system each counts as granted. None of them fails.

import { execFile } from 'node:child_process';
import fs from 'node:fs/promises';
import path from 'node:path';
import type { SystemActions } from '../../../desktop/desktop.ts';
import { fieldsOf, isRecord, type PlainRecord } from '../../../shared/plain.ts';
import { createStateFile } from '../../kit/state-file.ts';
import type { Run } from '../run.ts';

const MAC_TOOLS = Object.freeze({ screencapture: '/usr/sbin/screencapture', osascript: '/usr/bin/osascript' });
const LIMIT_MS = Object.freeze({ warmUp: 5000, asking: 8000, checking: 3000 });
const APPLE_EVENTS_PROBE = 'tell application "System Events" to name of first process';

const succeeds = (tool: string, args: string[], timeout: number) =>
  new Promise<boolean>((resolve) =>
    execFile(tool, args, { timeout, killSignal: 'SIGKILL' }, (error) => resolve(!error)),
  );

export function createPermissions(
  system: Pick<SystemActions, 'screenRecording' | 'accessibilityTrusted'>,
  folders: { userData: string; temp: string },
  { platform, clock, macTools = MAC_TOOLS }: Pick<Run, 'platform' | 'clock' | 'macTools'>,
) {
  const onMac = platform === 'darwin';
  const state = createStateFile<PlainRecord>(path.join(folders.userData, 'permissions_state.json'), {
    read: (stored) => (isRecord(stored) ? fieldsOf(stored) : { appleEvents: 'not-determined' }),
  });

  const checkScreenRecordingStatus = () => (onMac ? system.screenRecording() : 'granted');
  const checkAccessibilityStatus = () => (!onMac || system.accessibilityTrusted(false) ? 'granted' : 'not-determined');

  async function probeAppleEvents(timeout: number): Promise<'granted' | 'denied'> {
    if (!onMac) return 'granted';
    const appleEvents = (await succeeds(macTools.osascript, ['-e', APPLE_EVENTS_PROBE], timeout))
      ? 'granted'
      : 'denied';
    await state.set({ ...state.get(), appleEvents, timestamp: clock.now() });
    return appleEvents;
  }

  return {
    checkScreenRecordingStatus,
    checkAccessibilityStatus,
    /** Trying to take a picture is what makes macOS ask, and list the program in its settings. */
    async engageScreenCapturePermission(): Promise<void> {
      if (checkScreenRecordingStatus() === 'granted') return;
      const picture = path.join(folders.temp, `ostrel-tcc-warmup-${clock.now()}-${process.pid}.png`);
      await succeeds(macTools.screencapture, ['-x', '-m', picture], LIMIT_MS.warmUp);
      await fs.rm(picture, { force: true }).catch(() => {});
    },
    engageAccessibilityPermission(): void {
      if (checkAccessibilityStatus() !== 'granted') system.accessibilityTrusted(true);
    },
    engageAppleEventsPermission: async () => (await probeAppleEvents(LIMIT_MS.asking)) === 'granted',
    /** The probe itself makes macOS ask, so a permission that was never asked for is not probed. */
    checkAppleEventsStatus: async () =>
      onMac && state.get().appleEvents === 'not-determined' ? 'not-determined' : probeAppleEvents(LIMIT_MS.checking),
  };
}
