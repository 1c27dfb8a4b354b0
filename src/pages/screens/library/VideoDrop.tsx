import type { ComponentProps } from 'react';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { startVideoImport } from '../../commands/video.ts';
import { useFileDrop } from '../../ui/use-file-drop.ts';
import './VideoDrop.css';

/** A screen on which a dropped file starts a video import. The main process says when it is no recording. */
export function VideoDrop({ children, ...rest }: ComponentProps<'section'>) {
  const app = useApp();
  const { create } = useLibraryRights();
  const { isOver, handlers } = useFileDrop(([file]) => file && void startVideoImport(app, file));
  return (
    <section {...rest} {...(create && handlers)}>
      {children}
      {isOver && <p className="toast video-drop">Drop a screen recording to turn it into SOPs</p>}
    </section>
  );
}
