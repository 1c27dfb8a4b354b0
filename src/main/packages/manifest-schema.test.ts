/*
 * Holds the project's own validator against Ajv, with the same schema and formats, so that both
 * must agree on whether a manifest is valid. The other tests follow findings through
 * createShadowCheck into log lines. All of them spread their changes over one sound manifest.
 */
import { Ajv2020 } from 'ajv/dist/2020.js';
import { expect, test } from 'vitest';
import type { StoredManifest } from '../../shared/manifest.ts';
import { createShadowCheck, FORMATS, validateManifest } from './manifest-schema.ts';
import { withNewDefaults } from './new-manifest.ts';
import schema from './ostrel-format.schema.json' with { type: 'json' };

const sound = withNewDefaults({ id: 'sop', title: 'Report', steps: [] }, '2026-01-15T09:30:00.000Z');
/**
 * Ajv's strict mode refuses to compile a schema with a keyword it does not know, so the schema's
 * own keyword is declared here.
 */
const standardValidator = new Ajv2020({ formats: FORMATS, keywords: ['x-report-unknown'] }).compile(schema);

/**
 * One check receives all the changes, because its memory of lines already written is part of what
 * is tested.
 */
function logged(...changes: StoredManifest[]): string[] {
  const lines: string[] = [];
  const check = createShadowCheck((line) => lines.push(line));
  for (const change of changes) check({ ...sound, ...change }, 'seal', ['frames/a.png', 'manifest.json']);
  return lines;
}

test.each<[StoredManifest, string[]]>([
  [{ steps: [{ frame_path: 'frames/a.png', step_number: null }], prior_lineage_id: null }, []],
  [{ title: undefined, version_seq: 0 }, ['/title required', '/version_seq minimum']],
  [{ parent_version_id: '' }, ['/parent_version_id format:ostrel-token']],
  [{ updated_at: '2026-13-01T00:00:00Z' }, ['/updated_at format:date-time']],
  [{ kept_copy: { of: null }, manifest_rev: 1.5 }, ['/kept_copy/of type', '/manifest_rev type']],
  [{ changelog: [{ version: '', change: '', version_kind: 'x' }] }, ['/changelog/0/version_kind enum']],
  [{ original_frames: [{ media_type: 'text/html' }] }, ['/original_frames/0/media_type pattern']],
  [{ tags: Array(101).fill('a'), frames_dir: '/home' }, ['/tags maxItems', '/frames_dir maxLength']],
])('finds what a standard validator finds (%#)', (change, expected) => {
  const manifest = { ...sound, ...change };
  expect(validateManifest(manifest).violations.map(({ path, keyword }) => `${path} ${keyword}`)).toEqual(expected);
  expect(standardValidator(manifest)).toBe(expected.length === 0);
});

test('findings are logged once, without anybody’s words', () => {
  // The absent b.png is reported, but the edited-unavailable path is exempt. The two edit_of
  // values differ, yet values are left out of the line, so both manifests give the same text and
  // one entry.
  const steps = [{ frame_path: 'frames/b.png', edited_path: 'frames/edited-unavailable', 'my secret': 1 }];
  expect(logged({}, { steps, edit_of: 'x' }, { steps, edit_of: 'y' })).toEqual([
    'seal sop: 1 violation(s): /steps/0/frame_path frame-missing | 2 unknown: /steps/0/<key>, /edit_of',
  ]);
});

test('a badly damaged manifest, or many, cost a bounded log', () => {
  // Eleven findings ending in "; " and a last one make the 12 that a line may list.
  const [line] = logged({ steps: Array(300).fill({ frame_path: '/x' }) });
  expect(line).toMatch(/^seal sop: 50 violation\(s\): ([^;]+; ){11}[^;]+ \| truncated$/);
  expect(logged(...Array.from({ length: 300 }, (_, at) => ({ [`key${at}`]: 1 })))).toHaveLength(200);
});
