/*
 * Runs the command line inside the test process and checks what it prints or throws. Each terminal
 * has its own temporary folders and collects printed lines, so commands meet only through the data
 * folder they name and the port they ask for.
 */
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../../test/support/temp-folder.ts';
import { ADA } from '../../test/support/test-service.ts';
import { runServiceCommand } from './command.ts';

function terminal() {
  const lines: string[] = [];
  const setting = { defaultDataDir: tempFolder(), cwd: tempFolder(), print: (line: string) => void lines.push(line) };
  return { lines, run: (line: string) => runServiceCommand(line.split(' '), setting) };
}

test('"outbox" shows the codes that wait in the folder of the running service', async () => {
  const { lines, run } = terminal();
  const service = await run('--port 0 --data team');
  // Registered before the first expectation, so a failing one still closes the service.
  onTestFinished(() => service?.close());
  const headers = { 'content-type': 'application/json' };
  await fetch(`${service?.url}/auth/signup`, { method: 'POST', headers, body: JSON.stringify(ADA) });

  await run('outbox --data team');
  expect(lines.at(-1)).toMatch(/To: ada@example.org.*\n\d{6}\n/s);
  // Without --data this reads the default folder, where nobody signed up.
  await run('outbox');
  expect(lines.at(-1)).toContain('No code waits');
  await expect(run(`--port ${service?.url.split(':').at(-1)}`)).rejects.toThrow('is in use');
});

test.each([
  ['--cert only.pem', 'both --cert and --key'],
  ['--port many', 'takes a number'],
  ['inbox', 'no command “inbox”'],
])('"%s" starts nothing', async (line, words) => {
  await expect(terminal().run(line)).rejects.toThrow(words);
});
