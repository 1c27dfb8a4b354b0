// A small library of a dairy plant, for the pages' tests and for looking at them.

import type { LibraryListing, ListingRow } from '../../../src/shared/listing.ts';
import type { DocumentView, StepView } from '../../../src/shared/sop-view.ts';

/**
 * Builds complete records from a few facts and derives the listing from them. `fakeSop` passes its
 * steps through `fakeStep` for the defaults and `numbered` for the numbers, and `sampleLibrary`
 * gathers the results. `listingOf` works the rows and tree out again on each call, so changes to
 * the library show in the next listing.
 */
export interface FakeSop {
  folder: string;
  doc: DocumentView;
  /** What its row in the listing says differently, such as `syncing`. */
  row?: Partial<ListingRow>;
}

export interface FakeLibrary {
  sops: FakeSop[];
  /**
   * Full paths, with a parent listed as well as its subfolders. An SOP whose folder is neither
   * here nor the root does not show in the listing.
   */
  folders: string[];
  favorites: string[];
  activeFolder: string;
}

type StepFacts = string | Partial<StepView>;

/**
 * `index` counts from 0, the id and number from 1. The given facts are spread last, so they win
 * over the defaults, including a `has_screenshot` that was worked out from `frame_path`.
 */
export function fakeStep(facts: StepFacts, index: number): StepView {
  const given = typeof facts === 'string' ? { instruction: facts } : facts;
  return {
    id: `step-${index + 1}`,
    step_number: index + 1,
    frame_path: '',
    instruction: '',
    notes: '',
    image_caption: '',
    has_screenshot: Boolean(given.frame_path),
    crop_hint: { x: 0, y: 0, width: 1, height: 1 },
    image_data: null,
    image_edited: false,
    annotations: [],
    is_section_header: false,
    ...given,
  };
}

export function numbered(steps: StepView[]): StepView[] {
  // Section headers get 0 and do not use up a number: a step, a header and two steps become 1, 0,
  // 2, 3.
  let number = 0;
  return steps.map((step) => ({ ...step, step_number: step.is_section_header ? 0 : ++number }));
}

type SopFacts = Partial<Omit<DocumentView, 'steps'>> & Partial<Omit<FakeSop, 'doc'>> & { steps?: StepFacts[] };

/**
 * `steps`, `row` and `folder` are taken out first, so that `facts` holds only fields of the
 * document and can be spread over the defaults without bringing back unfinished steps. An empty
 * `steps` list stays empty; only a missing one gets the two sample steps.
 */
export function fakeSop(id: string, title: string, { folder = '', row, steps, ...facts }: SopFacts = {}): FakeSop {
  const doc: DocumentView = {
    ok: true,
    slug: id,
    id,
    lineage_id: `lineage-${id}`,
    parent_version_id: null,
    version_seq: 1,
    version_kind: null,
    version_pending: false,
    pending_publish: false,
    proposed_by: '',
    updated_at: '2026-03-02T12:00:00.000Z',
    title,
    author: 'Ines Duarte',
    department: 'Laboratory',
    category: '',
    created_at: '2025-09-04T12:00:00.000Z',
    version: '1.0',
    is_illustrated: true,
    overview: '',
    warnings: [],
    changelog: [],
    tags: [],
    steps: numbered((steps ?? [`Get ready to ${title.toLowerCase()}.`, 'Sign the log.']).map(fakeStep)),
    ...facts,
  };
  return { folder, doc, row };
}

/**
 * `Date.UTC` counts months from 0, so 2 is March. Noon keeps the calendar day the same in time
 * zones up to eleven hours from UTC.
 */
const inMarch = (day: number) => new Date(Date.UTC(2026, 2, day, 12)).toISOString();

/**
 * A function, so that each library gets a record of its own to change.
 */
const releaseBatch = () =>
  fakeSop('release', 'Release a finished batch in the quality portal', {
    version: '2.4',
    updated_at: inMarch(12),
    row: { versionCount: 6 },
    tags: ['release', 'quality portal'],
    overview: 'A batch may leave the cold store only after the laboratory has released it. This takes five minutes.',
    warnings: ['Never release a batch while a result is still open.'],
    changelog: [{ version: '2.4', date: '2026-03-12', change: 'Added the check of the retained sample.' }],
    steps: [
      {
        heading: 'Find the batch',
        instruction: 'Open Batches and set the status filter to “Awaiting release”.',
        notes: 'The oldest batch stands last.',
        frame_path: '/work/release/frames/portal-list.png',
        annotations: [{ type: 'arrow', x1: 57, y1: 41, x2: 48, y2: 35, color: 'red' }],
      },
      { is_section_header: true, instruction: 'Check and release' },
      {
        heading: 'Compare the results',
        instruction: 'Open the batch and compare each result with the sheet.',
        frame_path: '/work/release/frames/portal-detail.png',
        annotations: [{ type: 'rect', x: 60.5, y: 26, w: 10.5, h: 31, color: 'mint' }],
      },
      'Press Release and tell the warehouse.',
    ],
  });

export function sampleLibrary(): FakeLibrary {
  // Sets no folder: an SOP made with this alone lies at the root, whatever its department.
  const by = (author: string, department: string, day: number) => ({ author, department, updated_at: inMarch(day) });
  return {
    folders: ['Laboratory', 'Laboratory/Calibration', 'Office', 'Production', 'Warehouse'],
    favorites: ['Laboratory/Calibration'],
    activeFolder: '',
    sops: [
      releaseBatch(),
      fakeSop('delivery', 'Receive a short delivery', { ...by('Priya Nair', 'Warehouse', 10), version: '1.3' }),
      fakeSop('printer', 'Set up a label printer at a packing station', by('Marek Olsen', 'Packing', 9)),
      fakeSop('shift', 'Hand over the night shift', { ...by('Dana Whitlock', 'Production', 3), version: '2.2' }),
      fakeSop('sample', 'Log an incoming raw-milk sample', { folder: 'Laboratory', updated_at: inMarch(4) }),
      fakeSop('meter', 'Calibrate the bench pH meter', { folder: 'Laboratory/Calibration', version: '3.1' }),
      fakeSop('invoice', 'Approve a supplier invoice', { ...by('Joan Pereira', 'Office', 5), folder: 'Office' }),
      fakeSop('filling', 'Start filling line 2', { ...by('Dana Whitlock', 'Production', 6), folder: 'Production' }),
    ],
  };
}

function rowOf({ folder, doc, row }: FakeSop): ListingRow {
  const { title, created_at, updated_at, version, department, category, author, tags, lineage_id } = doc;
  // `row` comes last, so an SOP can show something in the listing that its document does not say,
  // such as a `versionCount` of 6.
  return {
    title,
    created_at,
    updated_at,
    version,
    department,
    category,
    author,
    tags,
    lineage_id,
    folder,
    id: doc.id ?? doc.slug,
    filename: `${doc.slug}.json`,
    html_filename: null,
    versionCount: 1,
    syncing: false,
    ...row,
  };
}

export function listingOf({ sops, folders, activeFolder }: FakeLibrary): LibraryListing {
  // Rows are grouped by their final `folder`, after `row` has had its say.
  const rows = Map.groupBy(sops.map(rowOf), (row) => row.folder);
  // A folder without SOPs has no group and gets an empty list. The depth is 1 for "Laboratory" and
  // 2 for "Laboratory/Calibration".
  const folderAt = (path: string) => {
    const names = path.split('/');
    return { path, name: names.at(-1) ?? '', depth: names.length, docs: rows.get(path) ?? [], processes: [] };
  };
  // `toSorted` leaves the library's own order alone and puts a parent before its subfolders.
  return {
    departments: {},
    tree: { rootDocs: rows.get('') ?? [], rootProcesses: [], folders: folders.toSorted().map(folderAt) },
    activeFolder,
    rootName: 'Tarn Valley SOPs',
    idConflicts: [],
  };
}
