// The service in a process of its own, so that its work does not count as the program's.

import { startTestService } from '../../test/support/test-service.ts';

const service = await startTestService({ dataDir: process.argv[2] });
process.send?.({ url: service.url, token: await service.addAccount() });
process.on('disconnect', service.stop);
