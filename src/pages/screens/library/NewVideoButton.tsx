/*
 * Shows the button that starts a video import from the library; a click runs the same command
 * whether or not one is under way, and the job in the video store decides only the tooltip and the
 * running mark.
 */
import { Video } from 'lucide-react';
import { useApp } from '../../commands/context.ts';
import { newVideoFromLibrary } from '../../commands/video.ts';
import { isVideoBusy } from '../../rules/video/phases.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';

export function NewVideoButton() {
  const app = useApp();
  const isBusy = useStore(app.stores.video, ({ job }) => isVideoBusy(job));
  const title = isBusy
    ? 'A video is being imported. Open it.'
    : 'Turn a recording into SOPs. Or drop a video anywhere here.';
  return (
    <Button size="large" icon={Video} aria-label="New Video" title={title} onClick={() => newVideoFromLibrary(app)}>
      Video
      {isBusy && <span className="library-new-running" />}
    </Button>
  );
}
