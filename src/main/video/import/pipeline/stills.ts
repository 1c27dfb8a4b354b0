// The full-size pictures of a recording. Each is made once, and kept as a file in the scratch folder.

import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isCancelled, stopIfCancelled } from '../../../kit/cancelled.ts';
import { STILL_PRI, type StillPriority, type VideoEngine } from '../../engine/door.ts';
import { applyCrop, type Crop } from '../../privacy/camera-strip/crop.ts';

interface StillsDeps {
  engine: VideoEngine;
  owner: symbol;
  scratchDir: string;
  signal(): AbortSignal;
  /** The moment whose picture shows the screen of a keyframe, which is known by its own time. */
  momentOf(t: number): number;
}

export type Stills = ReturnType<typeof createStills>;

function spreadOver(times: number[], count: number): number[] {
  if (times.length <= count) return times;
  return Array.from({ length: count }, (_, at) => times[Math.round((at * (times.length - 1)) / (count - 1))] ?? 0);
}

export function createStills({ engine, owner, scratchDir, signal, momentOf }: StillsDeps) {
  const files = new Map<string, Promise<string>>();
  const crops = new Map<number, Crop>();

  /** Nobody learns of the file before it is whole. One that failed is made anew when it is next asked for. */
  function fileOf(name: string, t: number, pri: StillPriority, make: () => Promise<Buffer>): Promise<string> {
    stopIfCancelled(signal());
    const file = path.join(scratchDir, `${name}_${Math.round(t * 1000)}.png`);
    const known = files.get(file);
    if (known) {
      engine.hurryStill(momentOf(t), pri, { owner });
      return known;
    }
    const making = make().then((png) => writeFile(file, png).then(() => file));
    files.set(file, making);
    making.catch(() => files.delete(file));
    return making;
  }

  /** The last moments of a recording whose recorder died can't be seen. The screen of the keyframe stood before. */
  async function grab(t: number, pri: StillPriority): Promise<Buffer> {
    const moment = momentOf(t);
    return engine.grabStill(moment, { owner, pri }).catch((error) => {
      if (moment === t || isCancelled(error)) throw error;
      return engine.grabStill(t, { owner, pri });
    });
  }

  const stillPath = async (t: number, pri: StillPriority) => fileOf('still', t, pri, () => grab(t, pri));
  const still = async (t: number, pri: StillPriority) => readFile(await stillPath(t, pri));

  /** With the camera strip cut away, where there is one. */
  async function outPath(t: number, pri: StillPriority = STILL_PRI.later): Promise<string> {
    const crop = crops.get(t);
    return crop ? fileOf('out', t, pri, async () => applyCrop(await still(t, pri), crop)) : stillPath(t, pri);
  }

  return {
    outPath,
    setCrop: (t: number, crop: Crop) => void crops.set(t, crop),
    someStills: (times: number[], count: number) =>
      Promise.all(spreadOver(times, count).map((t) => still(t, STILL_PRI.soon))),
  };
}
