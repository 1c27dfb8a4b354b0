import { AppWindow, Monitor, SquareDashed } from 'lucide-react';

/** The capture areas, in the order in which they are offered. */
export const CAPTURE_MODES = [
  { value: 'fullscreen', label: 'Fullscreen', icon: Monitor },
  { value: 'window', label: 'Window', icon: AppWindow },
  { value: 'selection', label: 'Selection', icon: SquareDashed },
] as const;
