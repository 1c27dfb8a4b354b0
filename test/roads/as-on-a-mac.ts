// Starts the program as it starts on macOS, with the scripts in its home folder in place of the system's tools.

import path from 'node:path';
import { createDesktop } from '../../src/desktop/create-desktop.ts';
import { layFoundation } from '../../src/desktop/foundation.ts';
import { createMacPermissions } from '../../src/desktop/system/mac-permissions.ts';
import { createTool } from '../../src/desktop/system/tool.ts';
import { main } from '../../src/main/main.ts';
import { thisRun } from '../../src/main/shell/run.ts';

const macTools = { osascript: path.resolve('osascript'), screencapture: path.resolve('screencapture') };
const run = { ...thisRun(), platform: 'darwin' as const, macTools };
const foundation = layFoundation({ name: 'Ostrel', appFolder: path.join(import.meta.dirname, '../..'), log: run.log });
const desktop = createDesktop(foundation, { version: '0.1.0', command: ['/bin/sh', '-c', ': > restarted'] });
Object.assign(desktop.system, createMacPermissions('darwin', createTool(process.env), macTools.osascript));
await main(desktop, run);
