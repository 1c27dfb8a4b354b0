// How far an export is, and the button that calls it off.

import type { ExportKind } from '../../../shared/export.ts';
import { useApp } from '../../commands/context.ts';
import { cancelExport } from '../../commands/export.ts';
import type { ExportNews } from '../../rules/export-news.ts';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { Progress } from '../../ui/Progress.tsx';

/** Closed, it leaves the export running. */
export function ExportUnderWay({ kind, news, onClose }: { kind: ExportKind; news: ExportNews; onClose(): void }) {
  const app = useApp();
  // Canceling only asks for the end and does not close the dialog. Until the export has ended,
  // isEnding keeps the button busy with its own text; before that, busy is simply false.
  const buttons = (
    <>
      <Button busy={news.isEnding && 'Canceling…'} onClick={() => cancelExport(app, kind)}>
        Cancel export
      </Button>
      <Button kind="ink" data-autofocus onClick={onClose}>
        Continue working
      </Button>
    </>
  );
  // Here onCancel means dismissing the dialog, not the export, so it does the same as Continue
  // working.
  return (
    <Dialog title="Exporting…" description={news.line} buttons={buttons} onCancel={onClose}>
      <Progress value={news.share} label="Export" />
    </Dialog>
  );
}
