// A screenshot by its key, as whoever is at work in another program takes it.

import { vi } from 'vitest';
import type { startOtherProgram } from '../desktop/other-program.ts';
import type { VirtualScreen } from '../desktop/virtual-screen.ts';
import type { Program } from './program.ts';

const KEY_CODES: Record<string, number> = { d: 40, k: 45, l: 46 };

interface Day {
  screen: VirtualScreen;
  program: Program;
  other: Awaited<ReturnType<typeof startOtherProgram>>;
}

/** Presses again only when the program has not taken its keys yet, or was still busy with the last screenshot. */
export async function captureByKey({ screen, program, other }: Day, keys: string, meanwhile?: () => Promise<unknown>) {
  const frames = async () => (await program.bridge('captureStatus')).frames.length;
  const before = await frames();
  const passedOver = () =>
    program.output().split('capture trigger dropped').length +
    other.keysHeard.filter((code) => code === KEY_CODES[keys.at(-1) ?? '']).length;
  for (;;) {
    const missed = passedOver();
    await screen.run('xdotool', 'key', keys);
    await meanwhile?.();
    await vi.waitUntil(async () => passedOver() > missed || (await frames()) > before);
    if ((await frames()) > before) return;
  }
}
