// The setup window's bridge script.

import type { BridgeKit } from '../../../shared/bridge-kit.ts';
import { createSetupBridge } from '../../../shared/bridge-objects.ts';

declare const bridgeKit: BridgeKit;

bridgeKit.publish('ostrelApp', createSetupBridge(bridgeKit));
