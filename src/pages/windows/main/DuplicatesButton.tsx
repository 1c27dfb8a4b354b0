// The top bar's way to the Duplicates screen, with the number of pairs that wait.

import { counted } from '../../../shared/counted.ts';
import { useApp } from '../../commands/context.ts';
import { openDuplicates } from '../../commands/duplicates.ts';
import { useStore } from '../../state/store.ts';
import { Badge } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { DuplicatesIcon } from '../../ui/Icon.tsx';

/**
 * Shows on the library screen, except at its video place. With pairs waiting it carries their
 * number, and it stands out until the Duplicates place is open.
 */
export function DuplicatesButton() {
  const app = useApp();
  const { screen, place } = useStore(app.stores.places);
  const pending = useStore(app.stores.duplicates, (state) => state.pending);
  // An open overlay takes aria-current away from the button, since the place is then not what the
  // user is in.
  const isUnderPanel = useStore(app.stores.overlays, ({ overlay }) => overlay !== null);
  // Stays below the store hooks, because React needs the same hooks to run at every draw.
  if (screen !== 'library' || place === 'video') return null;

  // The highlight depends on place alone, so it stays off while an overlay covers the Duplicates
  // screen; the number still shows.
  const isShowing = place === 'duplicates';
  return (
    <Button
      kind="quiet"
      icon={DuplicatesIcon}
      className={classes(pending > 0 && !isShowing && 'top-bar-waiting')}
      title={
        pending > 0
          ? `${counted(pending, 'possible duplicate pair')} to review`
          : 'Review possible duplicate SOPs across your library'
      }
      aria-current={isShowing && !isUnderPanel ? 'page' : undefined}
      onClick={() => openDuplicates(app)}
    >
      <span className="top-bar-word" aria-hidden>
        Duplicates
      </span>
      <span className="unseen">
        {pending > 0 ? `Duplicates — ${counted(pending, 'pair')} pending review` : 'Duplicates'}
      </span>
      {pending > 0 && (
        <Badge tone="ink" aria-hidden>
          {pending}
        </Badge>
      )}
    </Button>
  );
}
