// The screen on which material is gathered while there is neither a draft nor an open SOP.

import { useApp } from '../../commands/context.ts';
import { workspaceView } from '../../rules/screens.ts';
import { useStore } from '../../state/store.ts';
import { CaptureFeed } from './CaptureFeed.tsx';
import { CaptureToolbar } from './CaptureToolbar.tsx';
import { TextCapturePanel } from './text/TextCapturePanel.tsx';

export default function CaptureScreen() {
  const view = useStore(useApp().stores.capture, (capture) =>
    workspaceView({ ...capture, aiProcess: null, activeDoc: null }),
  );
  if (view === 'text') return <TextCapturePanel />;
  return view === 'capture-feed' ? <CaptureFeed /> : <CaptureToolbar />;
}
