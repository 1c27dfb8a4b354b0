// The real AI client, signed in to the real service: a prompt takes the whole way, to a rule or to a scripted model.

import { createAiClient } from '../../src/main/shell/ai/ai-client.ts';
import type { ModelSetting } from '../../src/service/ai/model.ts';
import { systemClock } from '../../src/shared/clock.ts';
import { startTestService } from './test-service.ts';

export async function startAiClient(model?: ModelSetting) {
  const service = await startTestService({ model });
  const events: string[] = [];
  const client = createAiClient({
    fetch,
    serviceAddress: () => service.url,
    activeOrg: () => null,
    send: (event, ..._) => void events.push(event),
    clock: { ...systemClock, sleep: async () => {} },
  });
  client.setToken(await service.addAccount());
  return { client, service, events };
}
