// The account service for this computer alone, kept running for as long as the program that it was started with.

import path from 'node:path';
import { SERVICE_NAME } from '../src/service/route-table.ts';
import { createService, type Service } from '../src/service/service.ts';
import { LOCAL_SERVICE } from '../src/shared/account-rules.ts';
import { type Clock, systemClock } from '../src/shared/clock.ts';
import { errorCode, errorMessage } from '../src/shared/errors.ts';
import { fieldsOf } from '../src/shared/plain.ts';

const LOOK_AGAIN_MS = 3000;
const ANSWER_WITHIN_MS = 2000;

export const localDataDir = (userDataDir: string): string => path.join(userDataDir, 'service');

export interface LocalServiceOptions {
  dataDir: string;
  print(line: string): void;
  port?: number;
  clock?: Clock;
}

/**
 * Never fails: who is signed in can work without the service. While somebody else has the port it goes on looking,
 * since that may be another `npm start` that is about to end.
 */
export async function keepLocalService(options: LocalServiceOptions): Promise<Pick<Service, 'close'>> {
  const { dataDir, print, port = LOCAL_SERVICE.port, clock = systemClock } = options;
  let service: Service | null = null;
  let lastProblem = '';
  let cancelLooking = () => {};

  async function look(): Promise<void> {
    try {
      service = await createService({ dataDir, print, port });
      print('The account service runs on this computer. It sends no e-mail: this terminal says where each code waits.');
    } catch (error) {
      const problem = await problemOf(error, port);
      if (problem && problem !== lastProblem) print(problem);
      lastProblem = problem;
      cancelLooking = clock.after(LOOK_AGAIN_MS, () => {
        looking = look();
      });
    }
  }

  let looking = look();
  await looking;
  return {
    async close() {
      await looking;
      cancelLooking();
      await service?.close();
    },
  };
}

/** Empty when the port is taken by an Ostrel service, which does as well as our own. */
async function problemOf(error: unknown, port: number): Promise<string> {
  if (errorCode(error) !== 'EADDRINUSE') return `The account service couldn’t start: ${errorMessage(error)}`;
  const health = await fetch(`http://${LOCAL_SERVICE.host}:${port}/health`, {
    signal: AbortSignal.timeout(ANSWER_WITHIN_MS),
  })
    .then((response) => response.json())
    .catch(() => null);
  return fieldsOf(health).service === SERVICE_NAME
    ? ''
    : `Another program has the account service’s port (${port}): close it before you sign in.`;
}
