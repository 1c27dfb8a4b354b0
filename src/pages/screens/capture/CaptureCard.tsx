// One screenshot of the session, to move, remove, blur, frame and write a note for.

import { ChevronDown, ChevronUp, Crop, Droplet, X } from 'lucide-react';
import { memo, useState } from 'react';
import type { FrameView } from '../../../shared/capture.ts';
import { captureKey } from '../../../shared/capture-key.ts';
import { framingOf } from '../../../shared/framing.ts';
import { deleteCaptureFrame, reorderCaptureFrame, setCaptureFraming } from '../../commands/capture/frames.ts';
import { useApp } from '../../commands/context.ts';
import { frameKey } from '../../rules/capture/staged-order.ts';
import { frameImageUrl } from '../../sheet/picture.ts';
import { StepScreenshotView } from '../../sheet/StepScreenshotView.tsx';
import { useStore } from '../../state/store.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button, IconButton } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { BlurMark } from '../blur/BlurBoxLayer.tsx';
import { BlurWindow } from '../blur/BlurWindow.tsx';
import { FrameLightbox } from './FrameLightbox.tsx';
import { useFrameNote } from './use-frame-note.ts';
import './CaptureCard.css';

/**
 * Shows one screenshot as a card and opens the windows for blurring and framing it. Two keys are
 * in play: `frameKey` names the frame for the commands that move, remove or frame it, and
 * `captureKey` names its picture for the blurs. They must not be swapped. The card keeps only
 * which window is open; the frame's data come in through the props, and changes leave through
 * commands.
 */
interface CaptureCardProps {
  frame: FrameView;
  /** As shown, from 1. */
  number: number;
  /** Of the cards in its list. */
  count?: number;
  /** Only the picture, "Blur" and "Crop": whoever shows it has the rest. */
  bare?: boolean;
}

/**
 * Enter saves without itself leaving the field, so a later loss of focus calls `save` again, and
 * it has to cope with an unchanged text.
 */
function NoteField({ frame, number }: CaptureCardProps) {
  const { text, setText, save } = useFrameNote(frame);

  return (
    <input
      className="capture-card-note cut"
      aria-label={`Note for capture ${number}`}
      placeholder="Add a note..."
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={(event) => event.key === 'Enter' && save()}
      onBlur={save}
    />
  );
}

/**
 * Without a `count` it is taken as 1, and a lone card gets no arrows. On card 1 of 3 "Move up" is
 * disabled, on card 3 "Move down". Removal accepts a click `detail` below 2, which lets through a
 * single mouse click (1) and a press by keyboard (0).
 */
function Tools({ frame, number, count = 1 }: CaptureCardProps) {
  const app = useApp();
  const key = frameKey(frame);
  // `as const` keeps the literal types, so that spreading this into the buttons does not widen the
  // values to plain strings.
  const look = { kind: 'soft', size: 'small' } as const;
  return (
    <div className="capture-card-tools">
      {count > 1 && (
        <>
          <IconButton
            {...look}
            icon={ChevronUp}
            label="Move up"
            disabled={number === 1}
            onClick={() => reorderCaptureFrame(app, key, -1)}
          />
          <IconButton
            {...look}
            icon={ChevronDown}
            label="Move down"
            disabled={number === count}
            onClick={() => reorderCaptureFrame(app, key, 1)}
          />
        </>
      )}
      {/* The second click of a double click would meet the card that has taken this one's place. */}
      <IconButton
        {...look}
        icon={X}
        label="Remove capture"
        onClick={({ detail }) => detail < 2 && deleteCaptureFrame(app, key)}
      />
    </div>
  );
}

/** While something is blurred, all that is sent must be there to see: the whole screenshot, with its frame drawn in. */
function CardPicture({ frame, src, alt }: { frame: FrameView; src: string; alt: string }) {
  const hasBlurs = useStore(useApp().stores.blurs.capture, ({ view }) => (view?.rows.length ?? 0) > 0);
  // A stored blurred copy is enough by itself, so the card stays whole even when the session lists
  // no blurs or has no view yet.
  const isWhole = hasBlurs || frame.blurred_image_path !== null;
  // Cropping and outlining exclude each other. Shown whole, the picture gets no crop hint and the
  // framing is drawn over it; otherwise the hint goes to the view and no outline is made. Doing
  // both would place the outline on a picture that is already cropped.
  const framing = isWhole ? framingOf(frame.crop_hint) : null;
  // The framing is in shares of the picture: x 0.25 and width 0.5 become left 25% and width 50%.
  // No height is set here.
  const percent = (share: number) => `${share * 100}%`;
  return (
    <StepScreenshotView src={src} alt={alt} cropHint={isWhole ? null : frame.crop_hint}>
      {framing && (
        <span
          className="capture-card-frame"
          style={{ left: percent(framing.x), top: percent(framing.y), width: percent(framing.width) }}
        />
      )}
      <BlurMark of={captureKey(frame.image_path)} />
    </StepScreenshotView>
  );
}

/**
 * `memo` skips a render while the props are shallowly equal. A changed frame must therefore arrive
 * as a new object; one altered in place would not be redrawn.
 */
export const CaptureCard = memo(function CaptureCard(props: CaptureCardProps) {
  const { frame, number, bare = false } = props;
  const app = useApp();
  // Each window is mounted only while its flag is set, so it starts with fresh state at every
  // opening.
  const [isFraming, setIsFraming] = useState(false);
  const [isBlurring, setIsBlurring] = useState(false);
  // This is the picture's key for the blurs. The `data-frame-key` attribute carries it too,
  // despite its name, and not the result of `frameKey`.
  const key = captureKey(frame.image_path);
  const alt = `Capture ${number}`;
  // The blurred copy wins, then the file passed in, then the original. The card passes its
  // preview, while both windows pass null and so get the blurred copy or the original, not the
  // preview.
  const picture = (file: string | null) => frameImageUrl(frame.blurred_image_path ?? file ?? frame.image_path);

  return (
    <article className={classes('capture-card', bare && 'capture-card-bare')} aria-label={alt} data-frame-key={key}>
      <CardPicture frame={frame} src={picture(frame.preview_path)} alt={alt} />
      <footer>
        {!bare && <span className="figure">#{number}</span>}
        {frame.blurred_image_path && <Chip title="This screenshot has been blurred">Redacted</Chip>}
        {!bare && <NoteField {...props} />}
        <Button
          kind={bare ? 'soft' : 'quiet'}
          size="small"
          icon={Droplet}
          title="Blur sensitive content before submitting"
          onClick={() => setIsBlurring(true)}
        >
          Blur
        </Button>
        <Button
          kind={bare ? 'soft' : 'quiet'}
          size="small"
          icon={Crop}
          title="Zoom / pan this screenshot"
          onClick={() => setIsFraming(true)}
        >
          Crop
        </Button>
      </footer>
      {!bare && <Tools {...props} />}
      {isBlurring && (
        <BlurWindow
          what="screenshot"
          number={number}
          pictureKey={key}
          src={picture(null)}
          onClose={() => setIsBlurring(false)}
        />
      )}
      {isFraming && (
        <FrameLightbox
          src={picture(null)}
          alt={alt}
          title={`Frame capture #${number}`}
          cropHint={frame.crop_hint}
          onCommit={(hint) => setCaptureFraming(app, frameKey(frame), hint)}
          onClose={() => setIsFraming(false)}
        />
      )}
    </article>
  );
});
