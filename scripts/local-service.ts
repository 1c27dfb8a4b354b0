// The account service for this computer alone. The program is told the port that this very service has got, so no
// password goes to whoever else may hold the usual one: another program, or the Ostrel of another user.

import path from 'node:path';
import { describeModel, type ModelSetting } from '../src/service/ai/model.ts';
import { outboxDirOf } from '../src/service/data-folder.ts';
import { createService, type Service } from '../src/service/service.ts';
import { LOCAL_SERVICE } from '../src/shared/account-rules.ts';
import { errorCode, errorMessage } from '../src/shared/errors.ts';

/** To a server this port means "any free one"; a client finds nobody there. */
const NO_PORT = 0;

export const localDataDir = (userDataDir: string): string => path.join(userDataDir, 'service');

export interface LocalServiceOptions {
  dataDir: string;
  print(line: string): void;
  model?: ModelSetting;
  usualPort?: number;
}

export interface LocalService extends Pick<Service, 'close'> {
  /** For the program's environment. */
  env: { OSTREL_LOCAL_PORT: string; OSTREL_OUTBOX?: string };
}

/** Never fails: who is signed in can work without the service. */
export async function startLocalService(options: LocalServiceOptions): Promise<LocalService> {
  const { dataDir, print, model, usualPort = LOCAL_SERVICE.port } = options;
  const listen = (port: number) => createService({ dataDir, print, model, port, forOnePerson: true });
  try {
    const { url, close } = await listen(usualPort).catch((error) => {
      if (errorCode(error) !== 'EADDRINUSE') throw error;
      return listen(NO_PORT);
    });
    print('The account service runs on this computer. It sends no e-mail: this terminal says where each code waits.');
    print(describeModel(model));
    return { env: { OSTREL_LOCAL_PORT: new URL(url).port, OSTREL_OUTBOX: outboxDirOf(dataDir) }, close };
  } catch (error) {
    print(`The account service couldn’t start: ${errorMessage(error)}`);
    return { env: { OSTREL_LOCAL_PORT: String(NO_PORT) }, close: async () => {} };
  }
}
