// The embedding page's bridge script: it takes texts and hands back vectors, and nothing else.

import type { BridgeKit } from '../../../shared/bridge-kit.ts';
import { createEmbedBridge } from '../../../shared/embed-bridge.ts';

declare const bridgeKit: BridgeKit;

bridgeKit.publish('embedHost', createEmbedBridge(bridgeKit));
