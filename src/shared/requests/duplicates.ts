// Requests about SOPs that say the same thing. A refusal names its reason for programs; the pages choose the words.

export const DEFAULT_THRESHOLD = 0.7;
/** The least similarity that a page asks for. */
export const DUP_THRESHOLD_FLOOR = 0.5;

export const VERDICTS = ['merged', 'cross-referenced', 'keep-separate', 'unlinked'] as const;
export type Verdict = (typeof VERDICTS)[number];

export type DupScope = 'library' | 'folder';

export interface ScanScope {
  scope?: DupScope;
  folderRel?: string;
}

export interface SopCard {
  lineageId: string;
  id: string;
  title: string;
  stepCount: number;
  author: string | null;
  createdAt: string | null;
  tags: string[];
}

export interface DuplicateCandidate extends SopCard {
  path: string;
  score: number;
  titleMatch: boolean;
  aboveThreshold: boolean;
}

export interface AuditPair {
  pairKey: string;
  a: SopCard;
  b: SopCard;
  score: number;
}

/** `sentence` tells the download's progress, or why there is no model. */
export type ModelState = { state: 'ready' } | { state: 'downloading' | 'unavailable'; sentence: string };

export interface Audit {
  threshold: number;
  floor: number;
  scanned: number;
  pairs: AuditPair[];
  /** Small pictures as data URIs, by the id of their SOP. */
  thumbs: Record<string, string>;
  /** SOPs that have no fingerprint yet, or are still in the cloud. */
  unchecked: number;
  model: ModelState;
}

export interface RelatedSop {
  id: string;
  title: string | null;
  by: string | null;
  why: string | null;
  at: string | null;
}

export interface DupActivityEvent {
  action: string;
  titleA: string | null;
  titleB: string | null;
  by: string | null;
  at: string;
  similarity: number | null;
}

export interface DupFailure {
  ok: false;
  reason?: string;
  error?: string;
  threshold?: number;
  status?: number;
}

type Answer<Good = unknown> = ({ ok: true } & Good) | DupFailure;
type Pair = { id: string; otherId: string };
type Decision = Pair & { by?: string | null };

export interface DuplicateRequests {
  'dup-find': {
    args: [request: ScanScope & { id: string; threshold?: number }];
    reply: Answer<{ threshold: number; target: SopCard; candidates: DuplicateCandidate[] }>;
  };
  'dup-keep-separate': { args: [request: Decision & { similarity?: number }]; reply: Answer };
  'dup-cross-reference': { args: [request: Decision & { why?: string }]; reply: Answer<{ created: boolean }> };
  'dup-unlink': { args: [request: Decision]; reply: Answer };
  'dup-related': { args: [request: { id: string }]; reply: Answer<{ related: RelatedSop[] }> };
  'dup-audit': { args: [request: ScanScope & { floor?: number }]; reply: Answer<Audit> };
  'dup-flagged': { args: [request: ScanScope]; reply: Answer<{ ids: string[]; count: number }> };
  'dup-activity': { args: []; reply: Answer<{ events: DupActivityEvent[] }> };
  'dup-explain': {
    args: [request: Pair & { similarity?: number }];
    reply: Answer<{ explanation: string; cached: boolean }>;
  };
  /** Only for the hidden page that runs the model. */
  'embed:get-config': { args: []; reply: { modelId: string } | null };
}

export interface DuplicateEvents {
  'dup-fingerprints-updated': undefined;
}
