// The buttons that lead to the export dialog and to a pop-out.

import { SquareArrowOutUpRight, Upload } from 'lucide-react';
import type { ReactNode } from 'react';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { useApp } from '../../commands/context.ts';
import { openPopout, requestExport, requestExportOfOpenSop } from '../../commands/export.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';

/** For the top bar, while an SOP is in the editor. */
export function OpenSopExportButton() {
  const app = useApp();
  const isOpen = useStore(app.stores.openSop, ({ activeDoc }) => activeDoc !== null);
  return (
    isOpen && (
      <Button icon={Upload} onClick={() => requestExportOfOpenSop(app)}>
        Export
      </Button>
    )
  );
}

interface ReaderButtonsProps {
  id: string;
  /** The one on screen. */
  doc: DocumentView;
  /** Of an earlier version that is being viewed. */
  versionId: string | null;
  busy: boolean;
  /** The bar's other buttons, which stand between the two. */
  children: ReactNode;
}

export function ReaderExportButtons({ id, doc, versionId, busy, children }: ReaderButtonsProps) {
  const app = useApp();
  return (
    <>
      <Button
        kind="quiet"
        icon={SquareArrowOutUpRight}
        title="Open this SOP in its own window (read-only)"
        onClick={() => openPopout(app, id, doc, versionId, document.body.matches('.dark'))}
      >
        Pop-Out
      </Button>
      {children}
      <Button
        title={`Export ${versionId ? 'the version you’re viewing' : 'this SOP'} (HTML, PDF, or Word)`}
        disabled={busy}
        onClick={() => requestExport(app, id, versionId, doc.authoring_language)}
      >
        Export
      </Button>
    </>
  );
}
