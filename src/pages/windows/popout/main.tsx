// A pop-out's page: one SOP, read-only, in the theme that the main window has.

import '../../ui/base.css';
import { createRoot } from 'react-dom/client';
import type { PopoutBridge } from '../../../shared/bridge-objects.ts';
import { recall } from '../../state/page-storage.ts';
import { addFallbackFonts } from '../../ui/fallback-fonts.ts';
import { PopoutView } from './PopoutView.tsx';

/**
 * Prepares the body and then draws the view, so the theme is in place before anything shows. The
 * first theme comes from the page's address, and later ones arrive through the bridge's onTheme.
 */
declare const ostrelPopout: PopoutBridge;

const root = document.getElementById('root');
if (!root) throw new Error('The page has no element to draw into.');

const { classList } = document.body;
/**
 * Anything but exactly 'dark' gives the light look, including the null of a missing parameter.
 */
const applyTheme = (theme: string | null) => classList.toggle('dark', theme === 'dark');
classList.add('popout-mode');
// Polish is on unless the stored value is exactly 'off'.
classList.toggle('polish', recall('ostrel_ui_polish') !== 'off');
applyTheme(new URLSearchParams(location.search).get('theme'));
ostrelPopout.onTheme(applyTheme);

createRoot(root).render(<PopoutView bridge={ostrelPopout} />);
addFallbackFonts();
