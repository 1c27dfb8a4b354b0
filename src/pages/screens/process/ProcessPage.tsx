// One process: its steps on the left, the chosen one on the right, and on request its history.

import { CircleAlert } from 'lucide-react';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useApp } from '../../commands/context.ts';
import { backFromProcess } from '../../commands/process/edit.ts';
import { loadProcess } from '../../commands/process/open.ts';
import { clampLeftWidth, historyRailMode } from '../../rules/process/pane-widths.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import type { ProcessState } from '../../state/process.ts';
import { Button } from '../../ui/Button.tsx';
import { Obstacle } from '../../ui/Obstacle.tsx';
import { Loading } from '../../ui/Spinner.tsx';
import { useEscape } from '../../ui/use-escape.ts';
import { AddingList, AddingPreview } from './AddingPanes.tsx';
import { PaneDivider } from './PaneDivider.tsx';
import { ProcessHeader } from './ProcessHeader.tsx';
import { ProcessHistoryRail } from './ProcessHistoryRail.tsx';
import { ProcessSheet } from './ProcessSheet.tsx';
import { StepPane } from './StepPane.tsx';
import { useProcess } from './use-process.ts';
import './ProcessPage.css';

/**
 * Shows the process of one visit, from loading through reading to editing. ProcessScreen keys the
 * page by `visit`, so a new visit drops the open history and the dragged width. Until there is an
 * edit or loaded content, NotYetOpen stands in with a spinner or the error; after that Panes lays
 * out the two sides. A pending question lives in the process store, where both the page's Escape
 * and the buttons of Question can answer it.
 */
function shownTitleOf({ edit, ref, loaded }: ProcessState): string {
  if (!edit) return loaded?.process.title || 'Process';
  // A title of spaces counts as none: an existing process then reads “Untitled Process”, one
  // without `ref` “New Process”.
  return edit.form.title.trim() || (ref ? 'Untitled Process' : 'New Process');
}

/**
 * Kept outside the component so that it stays the same function; a new one at each render would
 * make useSyncExternalStore subscribe again each time.
 */
function onResize(listener: () => void) {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}

export default function ProcessScreen() {
  return <ProcessPage key={useProcess(({ visit }) => visit)} />;
}

function ProcessPage() {
  const app = useApp();
  const title = useProcess(shownTitleOf);
  const editing = useProcess(({ edit }) => edit !== null);
  const hasContent = useProcess(({ edit, loaded }) => edit !== null || loaded !== null);
  const addPane = useProcess(({ edit }) => edit?.addPane);
  const question = useProcess((state) => state.question);
  const [historyOpen, setHistoryOpen] = useState(false);

  // One press undoes one layer: it answers an open question with no, else closes the history, else
  // goes back. While the steps are being edited without the adding pane, this handler does
  // nothing, so a stray Escape doesn't leave the edit.
  useEscape(() => {
    if (question) question.answer(false);
    else if (historyOpen) setHistoryOpen(false);
    else if (!editing || addPane) void backFromProcess(app);
  });

  return (
    <section
      className="process-page"
      aria-label={editing ? `${title}, editing` : title}
      data-mode={editing ? 'edit' : 'read'}
    >
      <ProcessHeader title={title} />
      {hasContent ? <Panes historyOpen={historyOpen} setHistoryOpen={setHistoryOpen} /> : <NotYetOpen />}
    </section>
  );
}

function NotYetOpen() {
  const app = useApp();
  const error = useProcess(({ loadError }) => loadError);
  if (!error) return <Loading />;
  return (
    <Obstacle icon={CircleAlert} failed title="This process didn’t open" message={error}>
      <Button onClick={() => loadProcess(app)}>Try again</Button>
    </Obstacle>
  );
}

interface PanesProps {
  historyOpen: boolean;
  setHistoryOpen(open: boolean): void;
}

function Panes({ historyOpen, setHistoryOpen }: PanesProps) {
  const addPane = useProcess(({ edit }) => edit?.addPane);
  const saving = useProcess((state) => state.saving);
  // Comes only from loaded content. Without it StepPane gets no history handler and no rail is
  // drawn; an empty history still counts and shows its own message.
  const history = useProcess(({ loaded }) => loaded?.process.history);
  const question = useProcess((state) => state.question);
  const [draggedWidth, setDraggedWidth] = useState<number | null>(null);
  const windowWidth = useSyncExternalStore(onResize, () => window.innerWidth);

  // A rail at the side takes room from the panes, so the clamp has to know of it; one that lies
  // over them doesn't count.
  const railBeside = historyOpen && historyRailMode(windowWidth) === 'side';
  const clamp = (wanted: number | null) => clampLeftWidth(wanted, windowWidth, railBeside);
  // Clamped again at each render, as the window or the rail may have changed since the drag. The
  // stored width stays as it was, so it returns when there is room again. Null asks for the
  // default.
  const width = clamp(draggedWidth);

  return (
    <div className="process-panes" inert={saving}>
      <div className="process-left" style={{ width }}>
        {addPane ? <AddingList pane={addPane} /> : <ProcessSheet />}
        {question && <Question key={question.text} {...question} />}
      </div>
      <PaneDivider width={width} clamp={clamp} onChange={setDraggedWidth} />
      <div className="process-right">
        {addPane ? (
          <AddingPreview pane={addPane} />
        ) : (
          <StepPane historyOpen={historyOpen} onHistory={history && (() => setHistoryOpen(!historyOpen))} />
        )}
      </div>
      {historyOpen && history && (
        <ProcessHistoryRail history={history} beside={railBeside} onClose={() => setHistoryOpen(false)} />
      )}
    </div>
  );
}

/**
 * Asks over the left pane and starts on the button that answers no, so that a hasty Enter
 * declines. Panes keys it by its text: a question with other words mounts anew and takes the focus
 * again.
 */
function Question({ text, no, yes, danger, answer }: NonNullable<ProcessState['question']>) {
  const safeAnswer = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const before = document.activeElement;
    safeAnswer.current?.focus();
    // Gives the focus back only if it was lost with the button, not if the answer or the user has
    // put it elsewhere.
    return () => {
      if (before instanceof HTMLElement && document.activeElement === document.body) before.focus();
    };
  }, []);
  return (
    <div className="process-question" data-bottom-bar role="alertdialog" aria-label={text}>
      <p>
        <BlurredText text={text} />
      </p>
      <Button ref={safeAnswer} onClick={() => answer(false)}>
        {no}
      </Button>
      <Button kind={danger ? 'destroy' : 'ink'} onClick={() => answer(true)}>
        {yes}
      </Button>
    </div>
  );
}
