// A step that the SOP has already. It can be marked for removal, and its picture blurred.

import { Droplet } from 'lucide-react';
import { memo, useState } from 'react';
import { toggleDraftDeletedStep } from '../../../commands/capture/staging.ts';
import { useApp } from '../../../commands/context.ts';
import type { ExistingRow } from '../../../rules/capture/panel-rows.ts';
import { BlurredText } from '../../../sheet/BlurredText.tsx';
import { stepPictureSource } from '../../../sheet/picture.ts';
import { StepImage } from '../../../sheet/StepImage.tsx';
import { Chip, Disc } from '../../../ui/Badges.tsx';
import { Button } from '../../../ui/Button.tsx';
import { classes } from '../../../ui/classes.ts';
import { BlurMark, Covers } from '../../blur/BlurBoxLayer.tsx';
import { BlurWindow } from '../../blur/BlurWindow.tsx';
import { useShownCovers } from '../../blur/use-shown.ts';

/**
 * Shows one step of the open SOP in one of two states, kept or removed, with the wording for both
 * in a table. The removed flag arrives as a prop, and the button hands the step's position to
 * toggleDraftDeletedStep, so the mark is held outside the row. Whether the blur window is open is
 * the row's own state. The picture is drawn with the covers that useShownCovers gives for the
 * step's id.
 */
const WORDS = Object.freeze({
  kept: {
    pill: 'Existing',
    pillHint: 'Already in this SOP. Its text goes to the AI as context; its picture is not processed again.',
    action: 'Delete',
    actionHint: 'Remove this step from the SOP',
  },
  removed: {
    pill: 'Removed',
    pillHint: 'Removed when you submit. Undo keeps it.',
    action: 'Undo',
    actionHint: 'Keep this step',
  },
});

/**
 * React keeps key for itself and type has done its work once the row is chosen, so neither is a
 * prop here. The stamp is added for stepPictureSource.
 */
type Props = Omit<ExistingRow, 'type' | 'key'> & { stamp: string | undefined };

/**
 * Memoised with the default shallow comparison, so a parent's render skips this row while its
 * props are the same values; the step has to be replaced, not altered in place, for a change to
 * show. The position counts from 0 and is what the command gets, while labels add one: position 2
 * reads "Existing 3". The number is a separate value and may be null, in which case an empty span
 * takes the disc's place.
 */
export const ExistingStepRow = memo(function ExistingStepRow({ step, position, removed, number, stamp }: Props) {
  const app = useApp();
  const words = WORDS[removed ? 'removed' : 'kept'];
  // False for a step without a screenshot and for a section header, which takes away the Blur
  // button, the image and the blur window together.
  const picture = step.has_screenshot && !step.is_section_header && stepPictureSource(step, stamp);
  // A preview, where there is one, replaces the picture in the row; the blur window is still given
  // the picture itself.
  const { preview, covers } = useShownCovers(step.id);
  const [isBlurring, setIsBlurring] = useState(false);
  return (
    <article
      className={classes(
        'draft-row draft-existing',
        removed && 'draft-removed',
        step.is_section_header && 'draft-section',
      )}
      aria-label={`Existing ${position + 1}`}
      data-step-id={step.id}
    >
      {number === null ? <span /> : <Disc>{number}</Disc>}
      <div>
        <header>
          <Chip tone={removed ? 'warn' : undefined} title={words.pillHint}>
            {words.pill}
          </Chip>
          <div className="draft-tools">
            {picture && !removed && (
              <Button
                kind="quiet"
                size="small"
                icon={Droplet}
                title="Blur part of this picture, or remove a blur from it"
                onClick={() => setIsBlurring(true)}
              >
                Blur
              </Button>
            )}
            <Button
              kind={removed ? 'soft' : 'quiet'}
              size="small"
              title={words.actionHint}
              onClick={() => toggleDraftDeletedStep(app, position)}
            >
              {words.action}
            </Button>
          </div>
        </header>
        <p>
          <BlurredText text={step.instruction} />
        </p>
      </div>
      {picture && (
        <StepImage src={preview ?? picture} step={step} number={position + 1}>
          <Covers covers={covers} />
          <BlurMark of={step.id} />
        </StepImage>
      )}
      {picture && isBlurring && (
        <BlurWindow
          what="step"
          number={position + 1}
          pictureKey={step.id}
          src={picture}
          onClose={() => setIsBlurring(false)}
        />
      )}
    </article>
  );
});
