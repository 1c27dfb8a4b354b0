// What the authoring room is handed by the others.

import type { Helpers } from '../../desktop/desktop.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Fragments } from '../capture/builds/fragments.ts';
import type { NewSops } from '../capture/builds/new-sop.ts';
import type { Documents } from '../documents/documents.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { Packages } from '../packages/packages.ts';
import type { Pictures } from '../pictures/frame-cache.ts';
import type { AiClient } from '../shell/ai/ai-client.ts';
import type { Versions } from '../versions/versions.ts';
import type { VisionProcessor } from '../vision/processor.ts';
import type { ImportOnlooker } from './readers/import-sandbox.ts';

export interface AuthoringSurroundings {
  client: Pick<AiClient, 'messages'>;
  /** How the user wants a model to write, at the moment of the build. */
  voice(): { language: string; generateHints: boolean };
  helpers: Helpers;
  onlooker?: ImportOnlooker;
  packages: Pick<Packages, 'openPackage'>;
  documents: Pick<Documents, 'changeContent' | 'makeNewWorkingDir' | 'resolveActionTargetFor' | 'stampMetadata'>;
  versions: Pick<Versions, 'admit' | 'ensureAdvancedToNewVersion' | 'readParent' | 'restateVersion'>;
  pictures: Pick<Pictures, 'sanitizeImage'>;
  vision: Pick<VisionProcessor, 'describePictures' | 'describeWhole'>;
  capture: Fragments & NewSops;
  clock: Clock;
  /** The capture log. */
  log: LogLine;
  /** The console alone. */
  print: LogLine;
}
