// The main window's page: makes the app, starts it, and draws it.

import '../../ui/base.css';
import { createRoot } from 'react-dom/client';
import { findBridge } from '../../bridge/client.ts';
import { startEvents } from '../../commands/events.ts';
import { appStartup } from '../../commands/startup.ts';
import { leaveComposingKeysAlone } from '../../ui/composing-keys.ts';
import { ignoreStrayDoubleClicks } from '../../ui/double-click.ts';
import { addFallbackFonts } from '../../ui/fallback-fonts.ts';
import { AppRoot } from './AppRoot.tsx';
import { followAppearance } from './appearance.ts';
import { createApp } from './create-app.ts';

/**
 * Sets the page up once, from top to bottom. The app is made first because the appearance, the
 * events, the startup and the drawn tree all share that one object.
 */
const root = document.getElementById('root');
if (!root) throw new Error('The page has no element to draw into.');

const app = createApp(findBridge());
// Comes before the render, so the body has its theme classes when the first elements appear.
followAppearance(app);
ignoreStrayDoubleClicks(window);
leaveComposingKeysAlone(window);
startEvents(app, window);
// Not awaited, so drawing goes ahead while startup is still running. `finally` adds the fonts
// whether startup succeeds or fails.
void appStartup(app).finally(addFallbackFonts);
createRoot(root).render(<AppRoot app={app} />);
