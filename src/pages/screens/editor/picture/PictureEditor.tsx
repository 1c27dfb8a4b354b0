// Marks, frames and turns one step's picture, inside the lightbox. The edits stay here until they are committed
// as one patch: on Done, on closing or stepping on, and before every save.

import { useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { createPortal, flushSync } from 'react-dom';
import { type Framing, userCrop, wholeFraming } from '../../../../shared/framing.ts';
import { useApp } from '../../../commands/context.ts';
import { PictureMissing, ViewLayer } from '../../../sheet/lightbox/LightboxParts.tsx';
import type { ToolHandle, ToolProps, ToolStage } from '../../../sheet/lightbox/tool.ts';
import { HOME_VIEW, type ViewSize, viewOfFraming } from '../../../sheet/lightbox/view.ts';
import { panCrop, zoomCropAt } from '../../../sheet/reframing.ts';
import { StepScreenshotView } from '../../../sheet/StepScreenshotView.tsx';
import type { EditorApi } from '../../../state/open-sop/edit-session.ts';
import { useStore } from '../../../state/store.ts';
import { historyKeyOf, isField, isTypingInField } from '../../../ui/keys.ts';
import type { LayerKey } from '../../../ui/layer-keys.ts';
import { MarkSurface } from './MarkSurface.tsx';
import { OptionsBar } from './OptionsBar.tsx';
import { PhotoActions } from './PhotoActions.tsx';
import { PictureBlurs } from './PictureBlurs.tsx';
import { finishLabel, type PictureEdit, removeSelected } from './picture-edit.ts';
import { createPictureSession, type PictureSession } from './picture-session.ts';
import { ToolBar } from './ToolBar.tsx';
import { useNaturalSize } from './use-natural-size.ts';
import './PictureEditor.css';

export interface PictureEditorProps extends ToolProps {
  api: EditorApi;
  /** Closes the lightbox, and commits nothing. */
  onClose(): void;
}

export function PictureEditor({ step, index, src, stage, ref, api, onClose }: PictureEditorProps) {
  const { saver, stores } = useApp();
  // Created once per mount, so a later `step` does not reach it. EditLightbox mounts a new editor
  // under another key when the step's picture changes.
  const [session] = useState(() => createPictureSession(step, stores));
  const edit = useStore(session, (state) => state.edit);
  const [confirming, setConfirming] = useState(false);
  const natural = useNaturalSize(src);
  // Null while the size is being found and also after a failure. In both cases turning is not
  // offered.
  const unturned = natural === 'failed' ? null : natural;
  const turned = session.turned.get(edit.turns);
  // A turned picture brings its own size and source; where there is none for the current turns,
  // the original serves.
  const size = turned ?? unturned;

  const commit = () => session.commit((patch) => api.patchStep(step.id, patch, undefined, index));
  // Saves only when commit reports that something was handed over.
  const { leave, isLeaving } = useAfterTurn(session, () => void (commit() && saver.save()));
  // The update gets the framing as it is at the moment of the change, so quick wheel steps build
  // on each other.
  const reframe = (update: (framing: Framing | null) => Framing | null) =>
    session.change((now) => ({ ...now, framing: update(now.framing) }));

  const done = () => leave(onClose);

  // Marks, framing and turns disappear with the session, but blurs have to be taken back
  // explicitly.
  function cancel() {
    session.takeBlursBack();
    onClose();
  }

  /** The button that led here goes with the photo, so the focus goes to where another can be added. */
  function deletePhoto() {
    // Renders the closing and the deletion at once, so that the place for a new photo is already
    // in the page when it is looked up below.
    flushSync(() => {
      onClose();
      api.deletePhoto(step.id, index);
    });
    document.querySelector<HTMLElement>(`[data-step-id="${CSS.escape(step.id)}"] .edit-drop`)?.focus();
  }

  /** Escape undoes the smallest thing that is open. */
  function onEscape() {
    // First the question about deleting, then the selection, then the editor itself. An open label
    // never gets this far, because takeKey leaves its keys alone.
    if (confirming) setConfirming(false);
    else if (edit.selection !== -1) session.change((now) => ({ ...now, selection: -1 }));
    else done();
  }

  useEffect(() => session.turned.hold(), [session]);
  useFlushWhilePending(session, commit);
  useStageFollows(stage, edit, size);
  // Has no dependency list on purpose: the handle is made anew after each render and so sees the
  // current size, selection and question.
  useImperativeHandle(
    ref,
    (): ToolHandle => ({
      leave,
      onKey: (event) => takeKey(event, session, onEscape),
      onFrameWheel(intent, { fx, fy, w }) {
        // A crop cannot be worked out before the picture's size is known, so the wheel does
        // nothing until then.
        if (!size) return;
        if (intent.type === 'zoom') reframe((now) => zoomCropAt(now, intent.factor, fx, fy, size.w, size.h));
        else reframe((now) => panCrop(now, intent.px, intent.py, w, size.w, size.h));
      },
    }),
  );

  // Rendered through a portal into the lightbox's own element for bars, yet still with this
  // editor's state and handlers.
  const bars = (
    <>
      <ToolBar
        session={session}
        onRotate={unturned && (() => stores.openSop.expect(session.rotate(src, unturned)))}
        onCancel={cancel}
        onDone={done}
        isLeaving={isLeaving}
        toPicture={() => stage.frameEl.querySelector<HTMLElement>('[role="application"]')?.focus()}
      />
      <OptionsBar session={session}>
        <PhotoActions
          api={api}
          confirming={confirming}
          setConfirming={setConfirming}
          stepId={step.id}
          onReplacing={commit}
          onDelete={deletePhoto}
        />
      </OptionsBar>
    </>
  );
  // The same covers go into whichever of the two views is shown, so blurs are seen in the Frame
  // tool as well.
  const covers = <PictureBlurs stepId={step.id} session={session} zoom={stage.view.scale} />;
  // A step number of 0 or none leaves just "step", without a trailing space.
  const shown = { src: turned?.src ?? src, alt: `step ${step.step_number || ''}`.trim() };
  return (
    <>
      {createPortal(bars, stage.barsEl)}
      {natural === 'failed' && <PictureMissing />}
      {size && edit.tool === 'frame' && (
        <StepScreenshotView
          src={shown.src}
          alt={`Frame ${shown.alt}`}
          interactive
          cropHint={userCrop(edit.framing)}
          annotations={edit.history.present}
          onLiveChange={reframe}
        >
          {covers}
        </StepScreenshotView>
      )}
      {size && edit.tool !== 'frame' && (
        <ViewLayer view={stage.view}>
          <MarkSurface
            session={session}
            stage={stage}
            size={size}
            covers={covers}
            src={shown.src}
            alt={`Picture of ${shown.alt}`}
          />
        </ViewLayer>
      )}
    </>
  );
}

/**
 * True means that the key was used up here; false leaves it to the field or to the lightbox.
 */
function takeKey(event: LayerKey, session: PictureSession, onEscape: () => void): boolean {
  if (session.get().edit.label) return false;
  // The order below matters. Undo while typing falls through to the isField line and stays with
  // the field, whereas in a field that is not for typing it travels the picture's history. Delete
  // in a field never removes a mark.
  const way = historyKeyOf(event);
  // Escape works on the size slider too.
  if (event.key === 'Escape') onEscape();
  else if (way && !isTypingInField(event.target)) session.travel(way);
  else if (isField(event.target)) return false;
  else if (event.key === 'Delete' || event.key === 'Backspace') session.change(removeSelected);
  else return false;
  return true;
}

/**
 * The way out, which hands over first. A turn that is under way belongs to that, and is waited for. When the picture
 * cannot be turned, the editor stays and says so.
 */
function useAfterTurn(session: PictureSession, handOver: () => void) {
  const turning = useStore(session, (state) => state.turning);
  const [waiting, setWaiting] = useState<(() => void) | null>(null);
  // Hands over first, because `out` may close the editor.
  function go(out: () => void) {
    handOver();
    out();
  }
  // An effect event, so it sees the latest `waiting` without the effect depending on it. The wait
  // ends either way, but a note on the edit keeps the editor open.
  const turnEnded = useEffectEvent(() => {
    setWaiting(null);
    if (waiting && !session.get().edit.note) go(waiting);
  });
  useEffect(() => {
    if (!turning) turnEnded();
  }, [turning]);
  // Asks the session itself, which may be ahead of the last render. React would call a bare
  // function as an updater, so `out` is wrapped to be stored.
  const leave = (out: () => void) => (session.get().turning ? setWaiting(() => out) : go(out));
  return { leave, isLeaving: waiting !== null };
}

/** A registered flush counts as unsaved work, so it is registered only while there is some. */
function useFlushWhilePending(session: PictureSession, commit: () => void) {
  const { openSop } = useApp().stores;
  // A turn under way counts although it may not have produced a patch yet.
  const isPending = useStore(session, ({ turning }) => turning || session.patch() !== null);
  const flush = useEffectEvent((leaving: boolean) => {
    // An ordinary save leaves an open label alone, so typing can go on; only leaving finishes it,
    // before the commit that has to include it.
    if (leaving) session.change(finishLabel);
    commit();
  });
  useLayoutEffect(
    () => (isPending ? openSop.registerFlush((leaving) => flush(leaving)) : undefined),
    [isPending, openSop],
  );
}

/** The view shows the step's framing at first and after the Frame tool, and the whole picture after a turn. */
function useStageFollows(
  { setDrag, setView }: ToolStage,
  { tool, turns, framing }: PictureEdit,
  size: ViewSize | null,
) {
  // Blur falls under "draw", together with the tools that make marks.
  const drag = tool === 'frame' ? 'frame' : tool === 'select' ? 'pan' : 'draw';
  useLayoutEffect(() => setDrag(drag), [drag, setDrag]);

  const shown = useRef<{ turns: number; isFraming: boolean }>(null);
  // Runs after every render and compares with what was shown last, so the user's own zoom and pan
  // stay when neither turns nor tool changed. Until the size is known nothing is recorded, which
  // puts the first framing off until then.
  useLayoutEffect(() => {
    if (!size) return;
    const [was, isFraming] = [shown.current, tool === 'frame'];
    shown.current = { turns, isFraming };
    // A turn goes before the Frame tool: going from 0 turns in Frame to 1 turn in Select shows the
    // whole picture and not the framing.
    if (was && was.turns !== turns) setView(HOME_VIEW);
    else if (!was || (was.isFraming && !isFraming))
      setView(viewOfFraming(framing ?? wholeFraming(size.w, size.h), size));
  });
}
