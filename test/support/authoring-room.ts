// The authoring room on a real library, with the real service behind it: by rule, or before a scripted model.

import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { ContentSource } from '../../src/shared/content-sources.ts';
import { startAiClient } from './ai-client.ts';
import { addAuthoring } from './authoring-wing.ts';
import { sopsIn, startRoom } from './documents-room.ts';
import { testPictures } from './pictures.ts';
import { startScriptedModel } from './scripted-model.ts';
import { pngPicture } from './sop-package.ts';
import { tempFolder } from './temp-folder.ts';

type Script = Parameters<typeof startScriptedModel>[0];

export const note = (text: string): ContentSource => ({ kind: 'text', text });
export const upload = (filename: string, buffer: Uint8Array) => ({ filename, buffer, type: '' });

/**
 * Starts the room and a signed-in client side by side, then lets `addAuthoring` join them. Without
 * a script no model is started, and `requests` stays an empty list.
 */
export async function startAuthoring({ script, home = tempFolder() }: { script?: Script; home?: string } = {}) {
  const model = script && (await startScriptedModel(script));
  const [room, { client }] = await Promise.all([startRoom({ home }), startAiClient(model?.setting)]);
  const session = addAuthoring(room, client, testPictures());

  /** Answers the frame's key. */
  function takeScreenshot(annotation: string): string {
    // The annotation is also the file name, so two screenshots with the same annotation would
    // share one file and one key.
    const image_path = path.join(home, `${annotation}.png`);
    writeFileSync(image_path, pngPicture());
    const frame = { image_path, annotation, preview_path: null, captured_at: '', capture_mode: 'selection' } as const;
    // Pushed into the session that the rooms read, so the frame counts as captured at once. With
    // two frames held, the next one gets index 3.
    session.frames.push({ ...frame, index: session.frames.length + 1 });
    return image_path;
  }

  /** The library's only SOP, with the bytes of the picture that each step shows. */
  async function onlySop() {
    const [sop, ...others] = await sopsIn(room.root);
    // Throws on none and on several alike, so a test cannot go on with the wrong SOP.
    if (!sop || others.length > 0) throw new Error(`The library holds ${others.length + (sop ? 1 : 0)} SOPs`);
    const { steps } = sop.manifest;
    // An edited picture goes before the captured one, as it is the one the step shows.
    const shown = steps.map((step) => sop.pictures.get(step.edited_path || step.frame_path || ''));
    return { ...sop.manifest, texts: steps.map((step) => step.instruction), shown };
  }

  // Looks into the folder afresh at each call, so a test can compare before and after a build.
  const buildFolders = () => readdirSync(room.workingDir).filter((name) => name.includes('_new_'));
  return { ...room, home, session, requests: model?.requests ?? [], takeScreenshot, onlySop, buildFolders };
}
