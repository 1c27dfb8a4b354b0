// A pop-out's bridge script: it can fetch its document and export it, and nothing else.

import type { BridgeKit } from '../../../shared/bridge-kit.ts';
import { createPopoutBridges } from '../../../shared/bridge-objects.ts';

declare const bridgeKit: BridgeKit;

for (const [name, members] of Object.entries(createPopoutBridges(bridgeKit))) bridgeKit.publish(name, members);
