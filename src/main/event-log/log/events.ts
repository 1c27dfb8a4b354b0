// What the other rooms say has happened, and the record that each of these events becomes.

import { finiteOrNull, type PlainRecord, textOr, textOrNull } from '../../../shared/plain.ts';
import type { RecordSpec, RecordType } from './record.ts';

/**
 * One row of the table below: the record type, the payload fields that must hold a text, and the
 * function that builds the record's subject. recordForEvent calls subject only after needs has
 * been met, so subject may copy those fields untested.
 */
interface Translation {
  type: RecordType;
  /** Without a text in each of these there is no record. */
  needs: string[];
  subject(payload: PlainRecord): PlainRecord;
}

/**
 * Spreading false adds nothing, so a payload whose edges is not an array gives a subject without
 * that key.
 */
const edgesIn = ({ edges }: PlainRecord) => Array.isArray(edges) && { edges };

/**
 * The one field serves twice: it is what the payload must have, and its value becomes target_id.
 */
const tombstone = (target_kind: string, field: string): Translation => ({
  type: 'tombstone',
  needs: [field],
  subject: (payload) => ({ target_kind, target_id: payload[field] }),
});

/**
 * With satisfies, each entry is checked against Translation while the exact keys survive, and
 * LogEvent is made from those keys.
 */
const EVENTS = {
  'version-created': {
    type: 'version',
    needs: ['lineageId', 'id', 'contentSha'],
    // The parent may be missing, which gives null, and a number that is not usable gives seq 1, so
    // neither stands in needs.
    subject: ({ lineageId, id, parentId, versionSeq, contentSha }) => ({
      lineage_id: lineageId,
      version_id: id,
      parent_version_id: textOrNull(parentId),
      seq: finiteOrNull(versionSeq) ?? 1,
      content_sha256: contentSha,
    }),
  },
  'tip-deleted': tombstone('version', 'deletedId'),
  'prior-deleted': tombstone('version', 'deletedId'),
  'lineage-merged': {
    type: 'merge',
    needs: ['lineageId', 'consumedLineageId'],
    subject: (merge) => ({
      keeper_lineage: merge.lineageId,
      consumed_lineage: merge.consumedLineageId,
      ...edgesIn(merge),
    }),
  },
  'lineage-unmerged': {
    type: 'unmerge',
    needs: ['mergeRecordHash'],
    subject: (unmerge) => ({ merge_record: unmerge.mergeRecordHash, ...edgesIn(unmerge) }),
  },
  'version-split': {
    type: 'split',
    needs: ['sourceLineageId', 'versionId', 'extractedLineageId'],
    subject: (split) => ({
      source_lineage: split.sourceLineageId,
      version_id: split.versionId,
      new_lineage_id: split.extractedLineageId,
      ...edgesIn(split),
    }),
  },
  'doc-deleted': tombstone('lineage', 'lineageId'),
  'doc-placed': {
    type: 'placement',
    needs: ['lineageId'],
    subject: ({ lineageId, folder, stem }) => ({ lineage_id: lineageId, folder: textOr(folder), stem: textOr(stem) }),
  },
  'device-hello': {
    type: 'device.hello',
    needs: ['deviceId'],
    subject: ({ deviceId, appVersion }) => ({ device_id: deviceId, app_version: textOr(appVersion) }),
  },
  'folder-created': { type: 'folder.create', needs: ['folder'], subject: ({ folder }) => ({ folder }) },
} satisfies Record<string, Translation>;

export type LogEvent = keyof typeof EVENTS;

export function recordForEvent(event: LogEvent, payload: PlainRecord): RecordSpec | null {
  const { type, needs, subject }: Translation = EVENTS[event];
  // One missing field is enough for null: a version-split without versionId gives no record, even
  // if both lineages are named.
  return needs.every((field) => textOrNull(payload[field])) ? { type, subject: subject(payload) } : null;
}
