// In the top bar: an export goes on after its dialog has been closed, and this leads back to it.

import { useState } from 'react';
import { EXPORT_KINDS, type ExportKind } from '../../../shared/export.ts';
import { useApp } from '../../commands/context.ts';
import { ExportUnderWay } from '../../screens/export/ExportUnderWay.tsx';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Spinner } from '../../ui/Spinner.tsx';

/**
 * Follows one export at a time, the first in the order of EXPORT_KINDS that has news.
 */
export function ExportSign() {
  const exporting = useStore(useApp().stores.overlays, (state) => state.exporting);
  const [reopened, setReopened] = useState<ExportKind | null>(null);
  const kind = EXPORT_KINDS.find((one) => exporting[one]);
  const news = kind && exporting[kind];
  // When the export that was reopened ends or another kind comes first, the choice is dropped
  // during the draw. Otherwise the dialog would come back by itself with the next export of that
  // kind.
  if (reopened && reopened !== kind) setReopened(null);
  if (!news) return null;
  // A share of null means no figure; 0.426 reads as 43%.
  const figure = news.share === null ? '' : ` ${Math.round(news.share * 100)}%`;
  return (
    <>
      <Button kind="quiet" title={news.line} aria-haspopup="dialog" onClick={() => setReopened(kind)}>
        <Spinner />
        <span className="top-bar-word">Exporting…{figure}</span>
      </Button>
      {reopened && <ExportUnderWay kind={kind} news={news} onClose={() => setReopened(null)} />}
    </>
  );
}
