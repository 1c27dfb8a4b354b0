// Puts the rooms that build SOPs on top of a documents room, with a capture session in memory. No test runner is needed.

import { createHelpers } from '../../src/desktop/helpers/helpers.ts';
import { registerAuthoringRequests } from '../../src/main/authoring/authoring.ts';
import type { AuthoringSurroundings } from '../../src/main/authoring/surroundings.ts';
import { createFragments } from '../../src/main/capture/builds/fragments.ts';
import { createNewSops, registerBuildRequests } from '../../src/main/capture/builds/new-sop.ts';
import { createVisionProcessor } from '../../src/main/vision/processor.ts';
import type { CaptureState } from '../../src/shared/capture.ts';
import { systemClock as clock } from '../../src/shared/clock.ts';
import type { Room } from './documents-room.ts';
import { idleGate } from './idle-gate.ts';

const DISPLAY = { x: 0, y: 0, width: 1600, height: 1000 };
/**
 * Stands in when the caller passes no pictures: work that needs a decoded image is rejected with a
 * plain message.
 */
const NO_DECODER = { sanitizeImage: () => Promise.reject(new Error('There is no decoder here.')) };

/** Answers the session, for the caller to fill. */
export function addAuthoring(
  room: Room,
  client: AuthoringSurroundings['client'],
  pictures: AuthoringSurroundings['pictures'] = NO_DECODER,
): CaptureState {
  const { documents } = room;
  // The log lines of all the parts end up in the room's own list, where a test can read them.
  const common = { client, pictures, clock, log: (line: string) => void room.lines.push(line) };
  const voice = () => ({ language: 'en', generateHints: false });
  const vision = createVisionProcessor({ ...common, voice, screenSize: () => DISPLAY });

  // One object serves the caller, the gate and the builds. Whoever fills its frames needs no
  // further call, because `read` hands out this very object.
  const session: CaptureState = { active: true, session_id: 'one', frames: [] };
  const store = { read: () => session };
  const gate = idleGate(store);
  // Takes out only the frames that a build used, known by their image path; the others wait for
  // the next one. The list is replaced and not emptied, so ask the session for its frames anew
  // instead of holding on to the old array.
  function finish(_: string, used: ReadonlySet<string>): void {
    session.frames = session.frames.filter((frame) => !used.has(frame.image_path));
  }
  const submitSetting = () => ({ primaryDisplay: DISPLAY, log: common.log });
  const capture = {
    ...createFragments({ store, gate, vision, submitSetting, makeNewWorkingDir: documents.makeNewWorkingDir }),
    ...createNewSops({ gate, sessions: { finish }, writeNew: documents.writeNew, log: common.log }),
  };
  // `capture` is passed twice because it holds both the fragments and the new SOPs.
  registerBuildRequests(room.guardedHandle, capture, capture);
  const own = { voice, vision, capture, helpers: createHelpers(), print() {} };
  // The later spreads win: what is made here takes the place of anything of the same name in the
  // room.
  registerAuthoringRequests(room.guardedHandle, { ...room, ...common, ...own });
  return session;
}
