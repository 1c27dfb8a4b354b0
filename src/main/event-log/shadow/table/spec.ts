// Which exported functions are shadowed. The table is loaded before the fronts stand, so it takes nothing but types
// from a file that imports a rule: that file would go on using the unshadowed one.

import type { Table } from '../row.ts';
import { AUTHORING } from './authoring.ts';
import { CHANGES } from './changes.ts';
import { DOCUMENTS } from './documents.ts';
import { EVENT_LOG } from './event-log.ts';
import { LINEAGES } from './lineages.ts';
import { NAMES } from './names.ts';
import { RIGHTS } from './rights.ts';

export const SPEC: Table = { ...NAMES, ...DOCUMENTS, ...RIGHTS, ...CHANGES, ...LINEAGES, ...AUTHORING, ...EVENT_LOG };
