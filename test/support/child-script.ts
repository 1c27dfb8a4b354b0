import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';

/** Runs the text of a module in a process of its own and gives what it printed. */
export async function runChildScript(source: string): Promise<{ killed: boolean; out: string }> {
  const child = spawn(process.execPath, ['--input-type=module', '--eval', source]);
  const [out, errors, [code, signal]] = await Promise.all([
    text(child.stdout),
    text(child.stderr),
    once(child, 'exit'),
  ]);
  if (code !== 0 && errors !== '') throw new Error(errors);
  return { killed: signal !== null || code !== 0, out };
}
