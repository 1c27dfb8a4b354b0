// The setup window's page: three permissions of macOS, one step each.

import '../../ui/base.css';
import { createRoot } from 'react-dom/client';
import { systemClock } from '../../../shared/clock.ts';
import { Wizard } from './Wizard.tsx';
import { createWizard, type SetupBridge } from './wizard-flow.ts';

// In this window the name stands for the setup's own few requests.
declare const ostrelApp: SetupBridge;

const root = document.getElementById('root');
if (!root) throw new Error('The page has no element to draw into.');

const systemDark = matchMedia('(prefers-color-scheme: dark)');
const applyTheme = () => document.body.classList.toggle('dark', systemDark.matches);
systemDark.addEventListener('change', applyTheme);
applyTheme();

createRoot(root).render(<Wizard wizard={createWizard(ostrelApp, systemClock)} />);
