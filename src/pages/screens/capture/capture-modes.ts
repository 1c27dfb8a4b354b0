import { AppWindow, Monitor, SquareDashed } from 'lucide-react';

/** The capture areas, in the order in which they are offered. */
export const CAPTURE_MODES = [
  { value: 'fullscreen', label: 'Fullscreen', title: 'Capture the screen under the pointer', icon: Monitor },
  { value: 'window', label: 'Window', title: 'Capture the window under the pointer', icon: AppWindow },
  { value: 'selection', label: 'Selection', title: 'Capture an area that you draw', icon: SquareDashed },
] as const;
