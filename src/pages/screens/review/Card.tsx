// What the cards of SOPs and of processes share. A card opens when it is pressed anywhere but on its own controls,
// and asks for its pictures only when it comes near the view.

import { FileText } from 'lucide-react';
import { type ComponentProps, type ReactNode, type SyntheticEvent, useEffect, useEffectEvent, useRef } from 'react';
import { useApp } from '../../commands/context.ts';
import { type CardPicture, needPicture } from '../../commands/review/thumbs.ts';
import type { ArrivalCardModel } from '../../rules/review/cards.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon } from '../../ui/Icon.tsx';
import './Card.css';

/**
 * The part of the model that `Card` and `ArrivalFacts` read. Keeping it this small lets the models
 * of SOPs and of processes both fit, so a field added here must exist in both.
 */
type Common = Pick<ArrivalCardModel, 'id' | 'actions' | 'busy' | 'approveLabel' | 'folderLine' | 'folderNote'>;

/**
 * Attributes of the article that are not named here, such as `aria-label`, pass straight through
 * to the element. They are spread first, so the card's own click, key and focus settings win over
 * them.
 */
interface CardProps extends ComponentProps<'article'> {
  model: Common;
  pictures: CardPicture[];
  /** Stands at the left of the buttons. */
  count: string;
  openLabel?: string;
  /**
   * Left undefined for a card that does not unfold; React then leaves `aria-expanded` off the Open
   * button.
   */
  expanded?: boolean;
  onOpen(): void;
  onApprove(): void;
  onDiscard(): void;
}

/**
 * Widens the watched area by 600px above and below and by nothing at the sides, so pictures are
 * asked for before the card scrolls in.
 */
const NEAR = '600px 0px';

function usePicturesWhenNear(card: { current: HTMLElement | null }, pictures: CardPicture[]): void {
  const app = useApp();
  // The callers may build a new `pictures` array at each drawing, so the effect depends on the
  // requests joined as text instead. Requests 'a' and 'b' give 'a,b', and the observer is rebuilt
  // only when that text changes. No pictures give an empty text and no observer.
  const wanted = pictures.map(({ request }) => request).join();
  // An effect event sees the pictures of the latest drawing without being a dependency of the
  // effect that calls it.
  const ask = useEffectEvent(() => Promise.all(pictures.map((picture) => needPicture(app, picture))));
  useEffect(() => {
    if (!wanted || !card.current) return;
    // The observer stays on after its first hit, so `needPicture` is called again each time the
    // card comes back near. Outside a `.hall` element the root is null, which means the browser's
    // viewport.
    const observer = new IntersectionObserver((entries) => entries.some((entry) => entry.isIntersecting) && ask(), {
      root: card.current.closest('.hall'),
      rootMargin: NEAR,
    });
    observer.observe(card.current);
    return () => observer.disconnect();
  }, [card, wanted]);
}

export function Card({
  model,
  pictures,
  count,
  openLabel = 'Open',
  expanded,
  onOpen,
  onApprove,
  onDiscard,
  className,
  children,
  ...rest
}: CardProps) {
  const { id, actions, busy, approveLabel } = model;
  const card = useRef<HTMLElement>(null);
  const justArrived = useStore(useApp().stores.review, ({ fresh }) => fresh === id);
  usePicturesWhenNear(card, pictures);
  // 'nearest' moves the page only as far as needed, and not at all if the new card is already in
  // full view.
  useEffect(() => {
    if (justArrived) card.current?.scrollIntoView({ block: 'nearest' });
  }, [justArrived]);

  // The buttons sit inside the article, so their clicks bubble up to it. Without this test,
  // pressing Open on a group would call `onOpen` twice, unfolding and folding it at once.
  // `closest` also catches a press on an icon or word within a button, and 'label' covers the tick
  // box.
  const isOnControl = ({ target }: SyntheticEvent) =>
    target instanceof Element && target.closest('button, label') !== null;
  return (
    <article
      {...rest}
      ref={card}
      className={classes('arrival', justArrived && 'arrival-fresh', className)}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it opens with Enter, and a button could not hold the buttons inside it
      tabIndex={0}
      aria-busy={busy}
      onClick={(event) => isOnControl(event) || onOpen()}
      onKeyDown={(event) => {
        // Acts only when the card itself has the focus; Enter on a button inside bubbles up here
        // and must be left to that button. Preventing the default keeps Space from scrolling the
        // page.
        if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
        event.preventDefault();
        onOpen();
      }}
    >
      {children}
      <footer>
        <span className="grow cut faint" title={count}>
          {count}
        </span>
        {actions.includes('discard') && (
          <Button kind="quiet" size="small" disabled={busy} onClick={onDiscard}>
            Discard
          </Button>
        )}
        <Button size="small" aria-expanded={expanded} onClick={onOpen}>
          {openLabel}
        </Button>
        {actions.includes('approve') && (
          <Button size="small" title={approveLabel} aria-label={approveLabel} disabled={busy} onClick={onApprove}>
            <ApproveButtonLabel label={approveLabel} />
          </Button>
        )}
      </footer>
    </article>
  );
}

/** A narrow card shows the first word only. */
function ApproveButtonLabel({ label }: { label: string }) {
  // Splits at spaces: 'Send for approval' gives 'Send' and a span with ' for approval' that the
  // styles can hide. A single word gets no span. The button's title and `aria-label` keep the
  // whole text either way.
  const [first, ...rest] = label.split(' ');
  return (
    <span>
      {first}
      {rest.length > 0 && <span className="arrival-long-label"> {rest.join(' ')}</span>}
    </span>
  );
}

/** Without a picture it says that there are none; one that is on its way, or cannot be made, is an empty frame. */
export function Shot({ picture }: { picture: CardPicture | undefined }) {
  // A missing or null entry both give no `src`, so the frame stays empty. Only an absent `picture`
  // brings the words.
  const src = useStore(useApp().stores.review, ({ thumbs }) => picture && thumbs.get(picture.key));
  return (
    <div className="arrival-shot" aria-hidden>
      {src && <img src={src} alt="" draggable={false} loading="lazy" />}
      {!picture && (
        <>
          <Icon of={FileText} size={20} />
          No screenshots
        </>
      )}
    </div>
  );
}

/**
 * The folder note stands above the folder line, and each is left out when empty.
 */
export function ArrivalFacts({ byline, model: { folderLine, folderNote } }: { byline: ReactNode; model: Common }) {
  return (
    <>
      <div className="arrival-byline muted">{byline}</div>
      {folderNote && <Note text={folderNote} />}
      {folderLine && (
        <div className="arrival-fact cut faint" title={folderLine}>
          {folderLine}
        </div>
      )}
    </>
  );
}

/**
 * The title repeats the text, so it can still be read in full where the styles cut it short.
 */
export const Note = ({ text }: { text: string }) => (
  <div className="arrival-fact arrival-note" role="note" title={text}>
    {text}
  </div>
);
