// Screenshots of an order, as an earlier run of the program would have left them.

import path from 'node:path';
import { orderScreen, SUPPLIER } from '../support/reading.ts';
import { putFiles } from '../support/temp-folder.ts';
import { ADA } from '../support/test-service.ts';
import { registerLibrary } from '../support/test-team.ts';
import { acceptAgreement, typeCredentials } from './first-steps.ts';
import type { Computer, Program } from './program.ts';

/** The supplier's name stands on each, in its window's title, and in the note of the second. */
async function leaveCapture({ userData }: Computer, count: number): Promise<void> {
  const frames = [];
  for (let at = 0; at < count; at++) {
    const name = `captures/ostrel_capture_${at}.png`;
    putFiles(userData, { [name]: await orderScreen(at * 8) });
    const crop_hint = { x: 0, y: 0.3, width: 0.7, height: 0.7, source: 'capture' };
    const told = { capture_mode: 'window', window_title: `Order from ${SUPPLIER}`, crop_hint };
    frames.push({ ...told, image_path: path.join(userData, name), annotation: at === 1 ? `Call ${SUPPLIER}.` : '' });
  }
  putFiles(userData, { 'capture_state.json': JSON.stringify({ active: false, session_id: '1', frames }) });
}

/** The first start of a computer, which ends on its screenshots. */
export async function startWithCapture(computer: Computer, count: number): Promise<Program> {
  await leaveCapture(computer, count);
  await registerLibrary(computer, ADA);
  const program = await computer.start();
  await acceptAgreement(program);
  await typeCredentials(program, ADA);
  await program.page.keyboard.press('Enter');
  return program;
}
