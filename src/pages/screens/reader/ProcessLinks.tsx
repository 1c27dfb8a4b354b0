// In the reader's rail: where the SOP stands in the process that it was opened from, and the other processes that use it.

import { ArrowLeft, ArrowRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { counted } from '../../../shared/counted.ts';
import type { ContainingProcess } from '../../../shared/requests/processes.ts';
import { useApp } from '../../commands/context.ts';
import { openProcess, stepInProcess } from '../../commands/process/open.ts';
import {
  nextOpenableStep,
  type ProcessNav,
  previousOpenableStep,
  processNavIndex,
} from '../../rules/process/process-nav.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Icon, ProcessIcon } from '../../ui/Icon.tsx';
import { RailSection } from '../versions/Rail.tsx';
import './ProcessLinks.css';

/**
 * Gives an empty list until an answer arrives. A refused or failed request leaves the last known
 * list as it was, without a message.
 */
function useContainingProcesses(lineageId: string | null): ContainingProcess[] {
  const { bridge, stores } = useApp();
  const reloadTick = useStore(stores.reader, (reader) => reader.reloadTick);
  // The answer takes a look into every folder, and while somebody types the library changes with each save.
  const isEditing = useStore(stores.openSop, ({ activeId }) => activeId !== null);
  // While an SOP is being edited this stays null, so reload ticks don't start the effect again.
  // With ticks 4, then an edit during which 5 and 6 pass, then the end of the edit, the values are
  // 4, null, 6: three requests, and none for each save.
  const change = isEditing ? null : reloadTick;
  const [known, setKnown] = useState<{ lineageId: string; processes: ContainingProcess[] } | null>(null);
  useEffect(() => {
    if (!lineageId) return;
    // Cleared by the cleanup when the lineage or the tick changes, so a slow answer to an earlier
    // question can't overwrite a newer one.
    let isNewest = true;
    bridge.processContaining(lineageId).then(
      (reply) => reply.ok && isNewest && setKnown({ lineageId, processes: reply.processes }),
      () => {},
    );
    return () => {
      isNewest = false;
    };
  }, [bridge, lineageId, change]);
  // The answer is stored with the lineage it belongs to. Right after a move to another SOP the old
  // list is therefore hidden at once, while a repeated request for the same lineage keeps it on
  // show.
  return known?.lineageId === lineageId ? known.processes : [];
}

export function ProcessLinks({ id, lineageId }: { id: string; lineageId: string | null }) {
  const processNav = useStore(useApp().stores.process, (state) => state.processNav);
  // The process walk can still be in the store when the SOP on show is not part of it. The index
  // is then -1, no bar is drawn, and no process is filtered out of the list below as the current
  // one.
  const position = processNav ? processNavIndex(processNav, id) : -1;
  const current = position >= 0 ? processNav : null;
  const others = useContainingProcesses(lineageId).filter((process) => process.id !== current?.process.id);
  return (
    <>
      {current && <ProcessNavBar nav={current} position={position} />}
      {others.length > 0 && (
        <RailSection title="Part of these processes">
          {others.map((process) => (
            <ProcessLink key={`${process.folderRel}/${process.slug}`} process={process} steps={process.step_count} />
          ))}
        </RailSection>
      )}
    </>
  );
}

/**
 * The bar passes `at`, so the process opens with that step index, and leaves out `steps` because
 * it prints its own count. The list of other processes does the reverse.
 */
function ProcessLink({ process, steps, at }: { process: ProcessNav['process']; steps?: number; at?: number }) {
  const app = useApp();
  return (
    <button
      type="button"
      className="process-link"
      title="Open this process"
      onClick={() => openProcess(app, process, at)}
    >
      <Icon of={ProcessIcon} size={14} />
      <span className="grow cut">{process.title || 'Untitled process'}</span>
      {steps !== undefined && <span className="faint">{counted(steps, 'step')}</span>}
    </button>
  );
}

function ProcessNavBar({ nav, position }: { nav: ProcessNav; position: number }) {
  const app = useApp();
  // Builds the props that differ between the two buttons. An index without a step, such as -1 or
  // one past the end, gives a disabled button whose tip says why; otherwise the tip names the SOP
  // that the click leads to.
  function leadsTo(index: number, word: string, end: string) {
    const step = nav.steps[index];
    if (!step) return { disabled: true, title: `This is the ${end} SOP in the process` };
    return { title: `${word} SOP: ${step.title || 'Untitled SOP'}`, onClick: () => stepInProcess(app, index) };
  }
  // Positions count from 0 and the label from 1: position 2 among 7 steps reads "Step 3 of 7". The
  // total includes steps that the buttons may pass over.
  return (
    <RailSection title="Current process">
      <ProcessLink process={nav.process} at={position} />
      <div className="process-walk">
        <span className="grow muted">{`Step ${position + 1} of ${nav.steps.length}`}</span>
        <Button size="small" icon={ArrowLeft} {...leadsTo(previousOpenableStep(nav, position), 'Previous', 'first')}>
          Previous
        </Button>
        <Button size="small" {...leadsTo(nextOpenableStep(nav, position), 'Next', 'last')}>
          Next
          <Icon of={ArrowRight} size={14} />
        </Button>
      </div>
    </RailSection>
  );
}
