// A process that waits. A group opens in place, to show its SOPs; one made by hand opens on the process page.

import { useApp } from '../../commands/context.ts';
import { openHeldProcess } from '../../commands/process/open.ts';
import { approveHeldProcess, discardHeldProcess } from '../../commands/review/decide.ts';
import { ungroup } from '../../commands/review/grouping.ts';
import { picturesOfGroup } from '../../commands/review/thumbs.ts';
import { type ArrivalGroup, processDraftModel } from '../../rules/review/cards.ts';
import { useStore } from '../../state/store.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon, ProcessIcon } from '../../ui/Icon.tsx';
import { ArrivalCard } from './ArrivalCard.tsx';
import { ArrivalFacts, Card, Shot } from './Card.tsx';
import { useArrivalCaps } from './use-caps.ts';

export function ProcessDraftCard({ group }: { group: ArrivalGroup }) {
  const app = useApp();
  const { review } = app.stores;
  // `members` is the whole group, while `found` holds those to draw when it is open. Numbers come
  // from the place in `members`: if a search leaves only the third SOP, it still shows 3, not 1.
  // `indexOf` compares objects, so `found` must hold the very same objects as `members`; copies
  // would all be numbered 0.
  const { id, members, found } = group;
  // Decides what opening means: with members the card unfolds in place, without them it leads to
  // the process page and gets no `aria-expanded`.
  const hasMembers = members.length > 0;
  const busy = useStore(review, (state) => state.busy.has(id));
  // An id still in `openGroups` after its members have gone does not count as open.
  const open = useStore(review, (state) => hasMembers && state.openGroups.includes(id));
  const thumbs = useStore(review, (state) => state.thumbs);
  const model = processDraftModel(group, { caps: useArrivalCaps(), busy, open });
  const { title, countLabel, statusLabel, folderNote, more } = model;
  const pictures = picturesOfGroup(group);
  // Only null drops a picture; one with no entry yet is undefined and keeps its empty frame. Three
  // pictures with an address, no entry and null give two sheets. When none are left, the single
  // `Shot` below says that there are no screenshots.
  const sheets = pictures.filter(({ key }) => thumbs.get(key) !== null);
  // The spoken name begins with 'Process', because the visible word for the kind is not part of
  // the heading.
  const facts = [`Process: ${title}`, countLabel, statusLabel].filter(Boolean).join(', ');

  // The SOP cards follow the process card as siblings, not inside it. They thus take their own
  // places among the hall's cards, and a press on one does not bubble up and fold the group.
  return (
    <>
      <Card
        model={model}
        pictures={pictures}
        className={classes(open && 'arrival-in-process')}
        aria-label={[facts, folderNote].filter(Boolean).join('. ')}
        count={countLabel}
        openLabel={model.openLabel}
        expanded={hasMembers ? open : undefined}
        onOpen={() => (hasMembers ? review.toggleGroup(id) : openHeldProcess(app, id))}
        onApprove={() => approveHeldProcess(app, group)}
        onDiscard={() => discardHeldProcess(app, group)}
      >
        {sheets.length === 0 ? (
          <Shot picture={undefined} />
        ) : (
          <div className="arrival-stack">
            {sheets.map((picture) => (
              <Shot key={picture.key} picture={picture} />
            ))}
          </div>
        )}
        <div className="arrival-kind">
          <Icon of={ProcessIcon} size={14} /> Process
        </div>
        <h3 title={title}>{title}</h3>
        <ArrivalFacts byline={model.byline} model={model} />
        <ol className="arrival-titles">
          {model.titles.map((name, at) => (
            <li key={at} className="cut" title={name}>
              {name}
            </li>
          ))}
          {more > 0 && <li className="arrival-more faint">and {more} more</li>}
        </ol>
        <div className="arrival-chips">
          {statusLabel && <Chip tone="warn">{statusLabel}</Chip>}
          {model.actions.includes('ungroup') && (
            <Button
              kind="link"
              size="small"
              title="Keep the SOPs here, each on its own"
              disabled={busy}
              onClick={() => ungroup(app, id)}
            >
              Ungroup
            </Button>
          )}
        </div>
      </Card>
      {open &&
        found.map((item) => (
          <ArrivalCard key={item.id} item={item} processId={id} number={members.indexOf(item) + 1} />
        ))}
    </>
  );
}
