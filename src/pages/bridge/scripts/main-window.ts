// The main window's bridge script. It is built into one file, which runs before the page's own scripts.

import type { BridgeKit } from '../../../shared/bridge-kit.ts';
import { createAppBridge, createCaptureBridge, createPlatformBridge } from '../../../shared/bridge-objects.ts';
import { holdingUntilHeard } from '../held-event.ts';

declare const bridgeKit: BridgeKit;

// A link that started the program arrives when the page has loaded, which may be before its screens listen.
bridgeKit.publish('ostrelApp', createAppBridge(holdingUntilHeard(bridgeKit, 'deep-link')));
bridgeKit.publish('ostrel', createCaptureBridge(bridgeKit));
bridgeKit.publish('ostrelPlatform', createPlatformBridge(navigator.platform));
