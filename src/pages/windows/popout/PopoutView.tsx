// A bar with the layouts and Export, and below it the SOP.

import { Check, CircleAlert, Eye, Upload } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { PopoutBridge } from '../../../shared/bridge-objects.ts';
import { type ExportFormat, FORMATS } from '../../../shared/export.ts';
import type { PageChrome } from '../../../shared/page-chrome.ts';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { FORMAT_WORDS } from '../../rules/export-choices.ts';
import { READ_LAYOUTS } from '../../sheet/layouts/read-layouts.ts';
import { useLayoutSwap } from '../../sheet/layouts/use-layout-swap.ts';
import { useLightbox } from '../../sheet/lightbox/use-lightbox.tsx';
import { SopPage } from '../../sheet/SopPage.tsx';
import { Button } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon } from '../../ui/Icon.tsx';
import { Menu } from '../../ui/Menu.tsx';
import { Segmented } from '../../ui/Segmented.tsx';
import { usePopoutDoc } from './use-popout-doc.ts';
import { usePopoutExport } from './use-popout-export.ts';
import './PopoutView.css';

/**
 * Shows one document that comes over the pop-out's bridge, and lets the reader switch its layout,
 * enlarge its pictures and export it. PopoutView picks between a notice and the Viewer by the
 * reply it holds. The Viewer holds the layout, and an export takes whichever layout is on screen
 * when the format is chosen. ExportMenu only passes the format up; whether an export runs and how
 * it went come down from usePopoutExport.
 */
const LAYOUT_OPTIONS = READ_LAYOUTS.map(({ id, label, title }) => ({ value: id, label, title }));

/**
 * While the reply is null the notice is an empty paragraph without a role. A failed reply fills it
 * and makes it an alert, so a screen reader speaks the error.
 */
export function PopoutView({ bridge }: { bridge: PopoutBridge }) {
  const reply = usePopoutDoc(bridge);
  // A later good reply gives the same Viewer new props instead of mounting another, so its state,
  // a running export included, outlives a replaced document.
  if (reply?.ok) return <Viewer bridge={bridge} doc={reply.doc} chrome={reply.chrome} />;
  return (
    <p className="popout-notice" role={reply ? 'alert' : undefined}>
      {reply?.error}
    </p>
  );
}

function Viewer({ bridge, doc, chrome }: { bridge: PopoutBridge; doc: DocumentView; chrome: PageChrome }) {
  // The scrolling section below. The layout swap works on it, and the first effect gives it the
  // focus.
  const desk = useRef<HTMLElement>(null);
  const { layout, swapLayout, stepsRef } = useLayoutSwap(desk);
  // The hook gives both halves of the lightbox: the handler that opens a picture and the overlay
  // to draw, which goes into the page through its slots.
  const { overlay, onOpenImage } = useLightbox(doc.steps, doc.updated_at);
  const { isRunning, message, start } = usePopoutExport(bridge);

  // So that Space and the arrow keys scroll at once.
  useEffect(() => desk.current?.focus(), []);
  // Runs again when a replaced document brings another title. An untitled document leaves the
  // window's title as it was.
  useEffect(() => {
    if (doc.title) document.title = doc.title;
  }, [doc.title]);

  return (
    <div className="popout">
      <header className="popout-bar">
        <span className="popout-state grow">
          <Icon of={Eye} size={14} />
          <span className="cut">Read-only view</span>
        </span>
        <Segmented label="Layout" value={layout} options={LAYOUT_OPTIONS} onChange={swapLayout} />
        {isRunning && <Button onClick={() => bridge.cancelExport()}>Cancel export</Button>}
        <ExportMenu isRunning={isRunning} onChoose={(format) => start(format, layout)} />
      </header>
      <div role="status">
        {message && (
          <p className={classes('popout-message', !message.ok && 'popout-failure')}>
            <Icon of={message.ok ? Check : CircleAlert} size={14} />
            {message.text}
          </p>
        )}
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, so the keyboard must reach it */}
      <section className="popout-desk" ref={desk} tabIndex={0} aria-label={`${doc.title || 'SOP'}, read-only`}>
        <SopPage
          doc={doc}
          chrome={chrome}
          layout={layout}
          stepsRef={stepsRef}
          onOpenImage={onOpenImage}
          slots={{ overlay }}
        />
      </section>
    </div>
  );
}

/**
 * Cancelling is not offered here: the Viewer shows a separate button for it while an export runs,
 * and this one turns busy with the word “Exporting…”.
 */
function ExportMenu({ isRunning, onChoose }: { isRunning: boolean; onChoose(format: ExportFormat): void }) {
  // The anchor doubles as the open state: an element means the menu is open and hangs from it,
  // null means it is closed. A second click on the button therefore closes the menu.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const items = FORMATS.map((format) => ({ label: FORMAT_WORDS[format], onClick: () => onChoose(format) }));
  return (
    <>
      <Button
        icon={Upload}
        title="Export this SOP in the layout shown (HTML, PDF, or Word)"
        busy={isRunning && 'Exporting…'}
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        onClick={({ currentTarget }) => setAnchor(anchor ? null : currentTarget)}
      >
        Export
      </Button>
      {anchor && <Menu label="Export" anchor={anchor} items={items} onClose={() => setAnchor(null)} />}
    </>
  );
}
