// How an engine module's answers have compared with the program's own. No page asks; it serves diagnostics.

export interface RuleStatus {
  compared: number;
  matched: number;
  mismatched: number;
  overBudget: number;
  decided: number;
  overruled: number;
  /** These three count by reason. */
  skipped: Record<string, number>;
  errors: Record<string, number>;
  fellBack: Record<string, number>;
  p50us: number | null;
  p99us: number | null;
  overheadP50us: number | null;
  overheadP99us: number | null;
}

export interface ShadowStatus extends Pick<RuleStatus, 'compared' | 'mismatched' | 'decided' | 'overruled'> {
  on: boolean;
  decide: boolean;
  decideOff: string[];
  loaded: boolean;
  loadFailed: string | null;
  errors: number;
  rules: Record<string, RuleStatus>;
  /** What the module says of itself. */
  info: unknown;
}

export interface EventLogRequests {
  'engine-shadow-status': { args: []; reply: ShadowStatus };
}
