// What the user fills in and ticks on the import's screen, and what its buttons do with that.

import { useState } from 'react';
import type { ImportJob } from '../../../shared/video-import.ts';
import { useApp } from '../../commands/context.ts';
import { cancelVideo, chooseInVideo, goWithVideo, leaveRestOfVideo, writeMoreOfVideo } from '../../commands/video.ts';
import type { ChoiceKind } from '../../rules/video/panels.ts';
import { useStore } from '../../state/store.ts';

export type Steering = ReturnType<typeof useSteering>;

export function useSteering({ choose, result, state }: ImportJob) {
  const app = useApp();
  const { video } = app.stores;
  const form = useStore(video, (state) => state.form);
  const [isStarting, setStarting] = useState(false);
  const [unticked, setUnticked] = useState<string[]>([]);

  async function start(): Promise<void> {
    if (isStarting) return;
    setStarting(true);
    await goWithVideo(app, form);
    setStarting(false);
  }

  // What was left out of the first choice is offered again as the rest, ticked.
  const kind: ChoiceKind = choose ? 'no-match' : 'rest';
  const procedures = choose?.procedures ?? (state === 'done' ? result?.rest : undefined) ?? [];
  const selected = procedures.map(({ i }) => i).filter((i) => !unticked.includes(`${kind}${i}`));
  const choice = {
    kind,
    procedures,
    selected,
    hint: choose?.hint ?? '',
    onTick: (i: number, isTicked: boolean) =>
      setUnticked(isTicked ? unticked.filter((key) => key !== `${kind}${i}`) : [...unticked, `${kind}${i}`]),
    onWrite: () => void (choose ? chooseInVideo(app, selected) : writeMoreOfVideo(app, selected)),
    onSecondary: () => void (choose ? cancelVideo(app) : leaveRestOfVideo(app)),
  };

  return { form, setForm: video.fillIn, isStarting, start, choice };
}
