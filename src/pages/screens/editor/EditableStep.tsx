// One row of the procedure while it is edited: a step or a section header, with its tools in the sheet's margin.

import { ChevronDown, ChevronUp, X } from 'lucide-react';
import type { ComponentProps, MouseEvent } from 'react';
import { flushSync } from 'react-dom';
import { useApp } from '../../commands/context.ts';
import { textBlurKey } from '../../rules/blur/text-blurs.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { stepPictureSource } from '../../sheet/picture.ts';
import { SectionRow, StepRow } from '../../sheet/Sheet.tsx';
import { StepImage } from '../../sheet/StepImage.tsx';
import type { EditorApi } from '../../state/open-sop/edit-session.ts';
import { type EditorStep, stepIndex } from '../../state/open-sop/steps.ts';
import { IconButton } from '../../ui/Button.tsx';
import { BlurMark, ComingCovers, Covers } from '../blur/BlurBoxLayer.tsx';
import { useMask, useMaskedMarks, useShownCovers } from '../blur/use-shown.ts';
import { InlineTextField } from './InlineTextField.tsx';
import { ImageDropZone } from './photos/ImageDropZone.tsx';

/**
 * Draws one row of the procedure, as a section header or a numbered step, and turns what the user
 * does there into calls on the edit session. EditableStep picks the kind of row. Texts go through
 * StepText, which reads from and writes to the open record, pictures through ShownPicture or a
 * drop zone, and moving and deleting through StepRail. The step's id travels with its index in
 * each of these edits.
 */
export interface EditableStepProps {
  /** Its instruction and tip may be out of date: their fields follow the record themselves. */
  step: EditorStep;
  /**
   * Zero-based and counted over all rows, section headers included, so it can differ from
   * step_number.
   */
  index: number;
  /**
   * Turns off Move down, whose target would otherwise lie past the end.
   */
  isLast: boolean;
  pictureStamp: string;
  edit: EditorApi;
  onOpenImage(stepId: string): void;
}

export function EditableStep(props: EditableStepProps) {
  const { step, index, pictureStamp, edit, onOpenImage } = props;
  // Both kinds of row spread this into their text fields, so each field finds and patches the same
  // step.
  const place = { stepId: step.id, index, edit };
  const mask = useMask();

  // Hooks have to stay above this return: a row that changes kind must still call the same ones in
  // the same order.
  if (step.is_section_header) {
    return (
      <SectionRow stepId={step.id} className="edit-section" tools={<StepRail {...props} what="Section" />}>
        <StepText
          label={`Section ${index + 1} title`}
          placeholder="Section title"
          multiline={false}
          field="instruction"
          {...place}
        />
      </SectionRow>
    );
  }

  const number = step.step_number ?? 0;
  // A heading of blanks trims to an empty string and is not drawn. It is shown here as text, not
  // as a field.
  const heading = step.heading?.trim();
  const src = stepPictureSource(step, pictureStamp);
  // Serves twice: in place of the picture when there is no source, and as the fallback handed to
  // the picture.
  const zone = <ImageDropZone edit={edit} stepId={step.id} compact={!step.has_screenshot} />;
  return (
    <StepRow
      number={number}
      stepId={step.id}
      className="edit-step"
      heading={heading && <BlurredText text={mask(textBlurKey(step.id, 'heading'), heading)} />}
      tip={<StepText label={`Step ${number} tip`} placeholder="Add a tip (optional)" field="notes" {...place} />}
      picture={
        src ? (
          <ShownPicture src={src} step={step} number={number} onOpen={() => onOpenImage(step.id)} fallback={zone} />
        ) : (
          zone
        )
      }
      tools={<StepRail {...props} what="Step" />}
    >
      <StepText label={`Step ${number} instruction`} placeholder="Describe this step" field="instruction" {...place} />
    </StepRow>
  );
}

/**
 * A preview takes the place of the stored source while there is one. The step is copied only when
 * masking gave back a different annotations array; otherwise the same object is passed on.
 */
function ShownPicture({ src, step, ...rest }: ComponentProps<typeof StepImage> & { step: EditorStep }) {
  const { preview, covers } = useShownCovers(step.id);
  const annotations = useMaskedMarks(step.id, step.annotations);
  return (
    <StepImage {...rest} src={preview ?? src} step={annotations === step.annotations ? step : { ...step, annotations }}>
      <Covers covers={covers} />
      <ComingCovers session={useApp().stores.blurs.sop} of={step.id} />
      <BlurMark of={step.id} />
    </StepImage>
  );
}

/**
 * The omitted props are the ones StepText supplies itself. It also sets path after the spread, so
 * a path from the caller would have no effect.
 */
interface StepTextProps extends Omit<ComponentProps<typeof InlineTextField>, 'read' | 'ofStep' | 'onChange'> {
  field: 'instruction' | 'notes';
  stepId: string;
  index: number;
  edit: EditorApi;
}

/**
 * The step is looked up anew on each read, because its position may have changed; once it is gone
 * the read gives undefined and the field leaves its text alone. The result of patchStep is handed
 * back, so a refused change makes the field show the record again.
 */
function StepText({ field, stepId, index, edit, ...look }: StepTextProps) {
  return (
    <InlineTextField
      {...look}
      ofStep={index}
      path={textBlurKey(stepId, field)}
      read={({ steps }) => steps[stepIndex(steps, stepId, index)]?.[field]}
      onChange={(text, phrase) => edit.patchStep(stepId, { [field]: text }, phrase, index)}
    />
  );
}

function StepRail({ step, index, isLast, edit, what }: EditableStepProps & { what: 'Step' | 'Section' }) {
  /** The sheet scrolls so that the button stays under the pointer: a second click moves the same step on. */
  function moveTo(target: number, { currentTarget: button }: MouseEvent) {
    // Has to be measured before the move, while the button is still where the user clicked it.
    const before = button.getBoundingClientRect().top;
    // Forces the new order into the DOM at once. Without it, the second measurement would equal
    // the first and nothing would scroll.
    flushSync(() => edit.moveStep(step.id, target, index));
    // If the button was at 400 and the move put it at 520, the desk scrolls by 120 and the button
    // is back at 400.
    button.closest('.sop-desk')?.scrollBy(0, button.getBoundingClientRect().top - before);
  }

  return (
    <div className="edit-rail" role="toolbar" aria-label={`${what} ${step.step_number || index + 1} structure`}>
      <IconButton
        size="small"
        icon={ChevronUp}
        label="Move up"
        disabled={index === 0}
        onClick={(event) => moveTo(index - 1, event)}
      />
      <IconButton
        size="small"
        icon={ChevronDown}
        label="Move down"
        disabled={isLast}
        onClick={(event) => moveTo(index + 1, event)}
      />
      <IconButton
        size="small"
        icon={X}
        label={`Delete ${what.toLowerCase()}`}
        onClick={() => edit.deleteStep(step.id, index)}
      />
    </div>
  );
}
