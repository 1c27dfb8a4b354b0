// Where the capture screen begins when no session runs: choose an area and capture, or hand in text or files.

import { Camera, ChevronDown, ChevronLeft, File, Text, Upload } from 'lucide-react';
import { useEffect, useState } from 'react';
import { sessionShortcut } from '../../../shared/capture.ts';
import { platform } from '../../bridge/client.ts';
import { startCaptureSession } from '../../commands/capture/session.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { createBlankSop } from '../../commands/draft.ts';
import { leavePlace } from '../../commands/leave.ts';
import { acceleratorKeys } from '../../rules/capture/shortcut-keys.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { Keys } from '../../ui/Keys.tsx';
import { Popover } from '../../ui/Popover.tsx';
import { CAPTURE_MODES } from './capture-modes.ts';
import './CaptureToolbar.css';

/**
 * Draws the start bar and, on request, a popover in which an area is chosen and a session started.
 * The popover's button and a key listener on the window both lead to startCaptureSession. The
 * chosen area lives in the capture store, while the open or closed state of the popover is local
 * to the bar. The right to create decides what is offered: without it the bar keeps the way back
 * to the library, and the key starts nothing.
 */
const TOOL = { kind: 'quiet', size: 'large' } as const;

const shortcutCaps = () => acceleratorKeys(sessionShortcut(platform().isMac), platform());

/**
 * A click on an area writes it to the store at once, and the wording of the button below follows
 * from there. The popover closes when the promise of startCaptureSession is fulfilled, so it stays
 * up while the session is starting.
 */
function CaptureMenu({ anchor, onClose }: { anchor: HTMLElement; onClose(): void }) {
  const app = useApp();
  const captureType = useStore(app.stores.capture, (capture) => capture.captureType);
  return (
    <Popover label="Capture" className="capture-menu" anchor={anchor} onClose={onClose}>
      <fieldset>
        <legend>Capture area</legend>
        {CAPTURE_MODES.map(({ value, label, title, icon }) => (
          <button
            key={value}
            type="button"
            title={title}
            aria-pressed={value === captureType}
            onClick={() => app.stores.capture.setCaptureType(value)}
          >
            <Icon of={icon} size={36} />
            {label}
          </button>
        ))}
      </fieldset>
      <footer>
        <Button kind="ink" size="large" data-autofocus onClick={() => startCaptureSession(app).then(onClose)}>
          Capture {captureType}
        </Button>
        <Keys caps={shortcutCaps()} />
      </footer>
    </Popover>
  );
}

/** For systems on which the program hears no global shortcut. */
function useSessionKey(mayCreate: boolean): void {
  const app = useApp();
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent) {
      // With Shift held the browser reports the key as "E", hence the lower-casing: Ctrl+Shift+E
      // and Cmd+Shift+E pass, Ctrl+E without Shift does not.
      if (!(event.ctrlKey || event.metaKey) || !event.shiftKey || event.key.toLowerCase() !== 'e') return;
      // Stands before the check of the right, so the browser's own action for these keys is held
      // back even where no session may start.
      event.preventDefault();
      // A key that is held down sends further keydown events with repeat set; skipping them keeps
      // one long press from starting several sessions.
      if (mayCreate && !event.repeat) void startCaptureSession(app);
    }
    window.addEventListener('keydown', onKeyDown);
    // Must name the same function that was added, or the old listener would stay. As mayCreate is
    // a dependency, a change of rights swaps in a listener that knows the new value.
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [app, mayCreate]);
}

export function CaptureToolbar() {
  const app = useApp();
  const { create } = useLibraryRights();
  // Null means that the popover is closed. Otherwise this is the Capture button itself, taken from
  // the click's currentTarget, so one value says both whether the popover is open and where it
  // hangs.
  const [menuAnchor, setMenuAnchor] = useState<HTMLElement | null>(null);
  // Upload and Text share this handler, so the two buttons differ in icon and wording but not in
  // effect.
  const openTextCapture = () => app.stores.capture.setCaptureMode('file');
  useSessionKey(create);

  return (
    <section className="capture-start" aria-label="New SOP">
      <div className="capture-toolbar">
        <Button {...TOOL} icon={ChevronLeft} title="Back to your library" onClick={() => leavePlace(app)}>
          Library
        </Button>
        {create && (
          <>
            <hr />
            <Button
              {...TOOL}
              icon={Camera}
              title={`Capture a screenshot (${shortcutCaps().join(platform().isMac ? '' : '+')})`}
              aria-expanded={menuAnchor !== null}
              onClick={({ currentTarget }) => setMenuAnchor(menuAnchor ? null : currentTarget)}
            >
              Capture <Icon of={ChevronDown} size={12} />
            </Button>
            <Button {...TOOL} icon={Upload} title="Upload images or a document" onClick={openTextCapture}>
              Upload
            </Button>
            <Button {...TOOL} icon={Text} title="Type or paste your notes" onClick={openTextCapture}>
              Text
            </Button>
            <hr />
            <Button
              {...TOOL}
              icon={File}
              title="Start a blank SOP — fill it in yourself"
              onClick={() => createBlankSop(app)}
            >
              Blank
            </Button>
          </>
        )}
      </div>
      {menuAnchor && <CaptureMenu anchor={menuAnchor} onClose={() => setMenuAnchor(null)} />}
      <p>Capture to start your first SOP — nothing to fill in</p>
    </section>
  );
}
