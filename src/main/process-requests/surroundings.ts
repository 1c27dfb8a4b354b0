// What this room is handed by the rest of the program.

import type { Clock } from '../../shared/clock.ts';
import type { Process } from '../../shared/process.ts';
import type { NewProcessReply } from '../../shared/requests/processes.ts';
import type { Documents } from '../documents/documents.ts';
import type { SendEvent } from '../gate/handle.ts';
import type { Files } from '../kit/files.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { Library } from '../library/library.ts';
import type { Packages } from '../packages/packages.ts';

export interface ProcessSurroundings {
  library: Library;
  documents: Pick<Documents, 'isPlaceholder' | 'hydratePathIfPlaceholder' | 'lineageLocks'>;
  packages: Pick<Packages, 'readManifest'>;
  review: {
    holdsNewSops(): boolean;
    holdNewProcess(process: Process, folderRel: string): Promise<NewProcessReply>;
  };
  /**
   * Functions rather than values: the opener calls them anew for each file, so a root that changes
   * while the program runs is seen.
   */
  root(): string;
  isDefaultRoot(): boolean;
  trash(path: string): Promise<void>;
  send: SendEvent;
  log: LogLine;
  files: Files;
  clock: Clock;
  platform: NodeJS.Platform;
}
