/*
 * Runs the accounts room behind a fake gate, against a service at a given address. The folder and
 * the vault are made once per computer, while each `start` builds a new gate, clock and identity
 * publisher around them. Calling `start` again therefore plays a restart, in which the room finds
 * only what it stored before.
 */
import { createAccounts } from '../../src/main/accounts/accounts.ts';
import { createIdentityPublisher } from '../../src/main/storage/identity/identity-publisher.ts';
import { fakeClock } from './fake-clock.ts';
import { fakeGate } from './fake-gate.ts';
import { fakeVault } from './fake-vault.ts';
import { tempFolder } from './temp-folder.ts';

/** One person's computer: its folder and key store last from one `start` of the accounts room to the next. */
export function accountsComputer(serviceUrl: string, vault = fakeVault()) {
  const userDataDir = tempFolder();

  function start(
    network = fetch,
    env: NodeJS.ProcessEnv = { OSTREL_SERVICE_URL: serviceUrl },
    signOutOnUpdate = false,
  ) {
    const { ask, events, guardedHandle, send } = fakeGate();
    const clock = fakeClock();
    const fannedOut: (string | null)[] = [];
    const identity = createIdentityPublisher({ getActiveRoot: () => userDataDir, send() {} });
    const accounts = createAccounts({
      guardedHandle,
      send,
      vault,
      userDataDir,
      clock,
      fetch: network,
      env,
      log() {},
      activeRoot: () => userDataDir,
      asWrite: async (_name, work) => work(),
      identity: () => identity,
      // The token is noted before the throw, so `fannedOut` shows what arrived, null included,
      // while the failure puts the fan-out itself to the test.
      setAiToken(token) {
        fannedOut.push(token);
        throw new Error('the receivers after this one must still hear');
      },
      signOutOnUpdate,
      windowIsVisible: () => true,
      getOwnChannel: () => undefined,
      convertLogo: async (bytes) => bytes,
      clearPictures() {},
      onCapabilities() {},
    });
    accounts.start();
    return { accounts, ask, events, clock, fannedOut, token: () => accounts.loadToken() ?? '' };
  }

  return { start, userDataDir };
}
