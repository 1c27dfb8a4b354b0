// The command line of the service, for whoever runs it for a team.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import { parseArgs } from 'node:util';
import { LOCAL_SERVICE } from '../shared/account-rules.ts';
import { codedError, errorCode } from '../shared/errors.ts';
import { ADMIN_USAGE, administer } from './admin/administer.ts';
import { ADMIN_OPTIONS } from './admin/order.ts';
import { describeModel, type ModelSetting } from './ai/model.ts';
import { outboxDirOf } from './data-folder.ts';
import { readOutbox } from './outbox.ts';
import { createService, type Service } from './service.ts';

/**
 * Shown for --help and added to the error for an unknown command. The port comes from the same
 * constant as the option's default, so the two agree.
 */
const USAGE = `npm run service -- [options]          runs the account service
npm run service -- outbox [--data …]  shows the codes that wait to be passed on

  --data <folder>             where the accounts are kept; by default where npm start keeps them
  --host <address>            the address to listen on (${LOCAL_SERVICE.host})
  --port <number>             the port to listen on (${LOCAL_SERVICE.port})
  --name <host name>          a further name under which people call this computer; may be repeated
  --cert <file> --key <file>  speak https, which any address but loopback needs
  --plain-http                do without, although passwords then cross the network readable

For teams, beside the running service (docs/teams.md):
${ADMIN_USAGE}

With OSTREL_AI_KEY in its environment it asks an AI model; OSTREL_AI_URL and OSTREL_AI_MODEL name another one.`;

/**
 * The constant types let parseArgs tell texts, lists and flags apart. Only the port has a default
 * here, so the other options stay undefined when they are not given. The admin options come last
 * and would replace one of the same name.
 */
const OPTIONS = {
  data: { type: 'string' },
  host: { type: 'string' },
  port: { type: 'string', default: String(LOCAL_SERVICE.port) },
  name: { type: 'string', multiple: true },
  cert: { type: 'string' },
  key: { type: 'string' },
  'plain-http': { type: 'boolean' },
  help: { type: 'boolean' },
  ...ADMIN_OPTIONS,
} as const;

export interface CommandSetting {
  defaultDataDir: string;
  /** Where relative paths start. */
  cwd: string;
  print(line: string): void;
  model?: ModelSetting;
}

/** Answers the running service, or null when the command is done. What it throws has a sentence for the terminal. */
export async function runServiceCommand(args: string[], setting: CommandSetting): Promise<Service | null> {
  const { defaultDataDir, cwd, print, model } = setting;
  // An unknown option, or one without its value, throws here, before any folder is touched.
  const { values, positionals } = parseArgs({ args, options: OPTIONS, allowPositionals: true });
  const dataDir = path.resolve(cwd, values.data ?? defaultDataDir);
  const command = positionals.join(' ');

  // Comes before the checks below, so help is printed even beside a bad port or an unknown
  // command.
  if (values.help) {
    print(USAGE);
    return null;
  }
  if (command === 'outbox') {
    // An empty outbox joins to an empty text, which gives way to the sentence that names the
    // folder.
    print(readOutbox(outboxDirOf(dataDir)).join('\n――――\n\n') || `No code waits in ${outboxDirOf(dataDir)}.`);
    return null;
  }
  // Null means that the words were no admin command. Any text, even an empty one, ends the command
  // here.
  const administered = administer(positionals, dataDir, { options: values, cwd, now: Date.now });
  if (administered !== null) {
    print(administered);
    return null;
  }
  // No words at all join to an empty text, and that is what starts the service.
  if (command) throw codedError('EUSAGE', `The service has no command “${command}”.\n\n${USAGE}`);
  // Digits only: "many" fails and "0" passes, which lets the system choose a free port.
  if (!/^\d+$/.test(values.port)) throw codedError('EUSAGE', '--port takes a number.');
  // The negations compare presence, not file names: with --cert alone this is false !== true, and
  // it throws. Both or neither pass.
  if (!values.cert !== !values.key) throw codedError('EUSAGE', 'Give both --cert and --key.');

  // Used while the arguments of createService are still being built, so an unreadable file throws
  // before the service starts and does not pass through the catch below.
  const read = (file: string) => readFileSync(path.resolve(cwd, file));
  const service = await createService({
    dataDir,
    print,
    model,
    log: (line) => print(`${new Date().toISOString()} ${line}`),
    host: values.host,
    port: Number(values.port),
    names: values.name,
    tls: values.cert && values.key ? { cert: read(values.cert), key: read(values.key) } : undefined,
    plainHttp: values['plain-http'],
  }).catch((error) => {
    if (errorCode(error) !== 'EADDRINUSE') throw error;
    throw codedError(
      'EADDRINUSE',
      `Port ${values.port} is in use, perhaps by a running Ostrel. Choose another with --port.`,
    );
  });
  // The address comes from the service, not from the options, because port 0 is only settled by
  // listening.
  print(`The Ostrel service listens on ${service.url} and keeps its data in ${dataDir}`);
  print(describeModel(model));
  return service;
}
