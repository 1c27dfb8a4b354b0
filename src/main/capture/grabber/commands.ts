// What the grabbing process does. It keeps the last grab, so that a frame is cut from the very picture that the user
// chose it on. It writes no files: an answer that comes too late leaves nothing behind.

import type { Sharp } from 'sharp';
import type { Display, Point } from '../../../desktop/desktop.ts';
import type { Box } from '../../../shared/capture.ts';
import { displayCopyOf } from '../../pictures/display-copy.ts';
import { intersection } from '../../vision/crop-geometry.ts';
import { inWholeUnits, type Scene, type ScreenSource } from './screen-source.ts';

export interface Shot {
  png: Uint8Array;
  preview: Uint8Array | null;
}

export type Commands = ReturnType<typeof createCommands>;

async function shotOf(picture: Sharp): Promise<Shot> {
  const [png, preview] = await Promise.all([
    picture.clone().png().toBuffer(),
    displayCopyOf(picture.clone()).catch(() => null),
  ]);
  return { png, preview };
}

export function createCommands(source: ScreenSource) {
  let held: { picture: Sharp; display: Display } | null = null;

  function lastGrab() {
    if (!held) throw new Error('nothing has been grabbed');
    return held;
  }

  return {
    survey: (scene: Scene) => source.survey(scene),

    locate: async (scene: Scene, pointer: Point): Promise<Point> => source.locate?.(scene, pointer) ?? pointer,

    async grab(scene: Scene, display: Display, withPointer: boolean): Promise<void> {
      held = null;
      held = { picture: await source.grab(scene, display, withPointer), display };
    },

    /** The last grab, for the overlay to show. */
    backdrop: (_: Scene): Promise<Uint8Array> =>
      lastGrab().picture.clone().jpeg({ quality: 90, optimiseCoding: false }).toBuffer(),

    /** `area` lies on the grabbed display. */
    async cut(_: Scene, area: Box): Promise<Shot> {
      const {
        picture,
        display: { bounds },
      } = lastGrab();
      held = null;
      const size = await picture.metadata();
      const [across, down] = [size.width / bounds.width, size.height / bounds.height];
      const wanted = {
        x: (area.x - bounds.x) * across,
        y: (area.y - bounds.y) * down,
        width: area.width * across,
        height: area.height * down,
      };
      const cut = intersection(inWholeUnits(wanted), { x: 0, y: 0, width: size.width, height: size.height });
      if (!cut) throw new Error('the area does not intersect the display');
      return shotOf(picture.extract({ left: cut.x, top: cut.y, width: cut.width, height: cut.height }));
    },

    async select(_: Scene): Promise<Shot | null> {
      const picture = await source.select?.();
      return picture ? shotOf(picture) : null;
    },

    refuseFocus: async (scene: Scene): Promise<void> => source.refuseFocus?.(scene),
    giveFocusBack: async (scene: Scene, windowId: number): Promise<void> => source.giveFocusBack?.(scene, windowId),
  };
}
