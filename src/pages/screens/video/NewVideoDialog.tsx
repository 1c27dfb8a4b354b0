/*
 * Offers the places a new video can come from, drawing one button for each entry of a frozen list.
 * Pressing an entry that is ready calls startVideoImport with the app. Cancelling only sets the
 * video store's choosing flag back to false, so the dialog holds no state of its own.
 */
import { Film, MonitorDot } from 'lucide-react';
import { useApp } from '../../commands/context.ts';
import { startVideoImport } from '../../commands/video.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { Icon } from '../../ui/Icon.tsx';
import './NewVideoDialog.css';

/**
 * An entry with soon set gets a chip, no click handler and aria-disabled in place of disabled, so
 * the keyboard can still reach it. Any other entry calls startVideoImport, whatever its id.
 */
const VIDEO_SOURCES = Object.freeze([
  { id: 'file', icon: Film, label: 'Choose a video', line: 'A screen recording on this computer.', soon: false },
  { id: 'record', icon: MonitorDot, label: 'Record my screen', line: 'Show the steps live, right here.', soon: true },
]);

export default function NewVideoDialog() {
  const app = useApp();
  const close = () => app.stores.video.setChoosingSource(false);
  return (
    <Dialog title="New Video" onCancel={close} buttons={<Button onClick={close}>Cancel</Button>}>
      {VIDEO_SOURCES.map(({ id, icon, label, line, soon }) => (
        <button
          key={id}
          type="button"
          className="video-source"
          aria-disabled={soon || undefined}
          onClick={soon ? undefined : () => startVideoImport(app)}
        >
          <Icon of={icon} size={20} />
          <span className="grow">
            <b>{label}</b>
            {line}
          </span>
          {soon && <Chip>Coming soon</Chip>}
        </button>
      ))}
    </Dialog>
  );
}
