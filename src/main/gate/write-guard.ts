// Decides, before a handler runs, whether the user's role allows a write to the library, and where it goes.
// It fails closed: whatever goes wrong while deciding refuses the write as "undecided".

import type { Action, CapabilitiesView } from '../../shared/capabilities.ts';
import type { ChannelName } from '../../shared/channels.ts';
import { fieldsOf, isRecord, type PlainRecord } from '../../shared/plain.ts';
import { refusal, type WriteRefusal } from '../../shared/write-refusal.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { Listener, Register } from './ipc-guard.ts';
import { createRunningWrites, type RunningWrites } from './running-writes.ts';
import { DRAFT_KEY, type DraftBinding, REVIEW_MARK, ROUTE_KEY } from './write-marks.ts';
import { type Lane, type LaneFacts, libraryLane, type Route, type WritePolicy, writeRoute } from './write-route.ts';
import { type ReadDraftState, WRITES, type WriteRule } from './write-rules.ts';

/** A write as the guard has seen it. `after` is the payload that the handler is to get. */
export interface WriteFacts {
  channel: string;
  payload: unknown;
  caps: CapabilitiesView;
  draft: DraftBinding | null;
  after: PlainRecord | null;
}

/** Somebody else's view of the guard's decisions. True is a disagreement, which refuses the write and never allows one. */
export interface WriteOpinions {
  verdict(write: WriteFacts, refused: WriteRefusal | null): boolean;
  routed(write: WriteFacts, routing: { policy: WritePolicy; library: LaneFacts; lane: Lane; route: Route }): boolean;
}

/** All are asked anew for every request. */
export interface WriteGuardDeps {
  getCapabilities(): CapabilitiesView;
  draftState(slug: unknown): Promise<DraftBinding>;
  route(): { policy: WritePolicy; library: LaneFacts };
  opinions?: WriteOpinions;
  log: LogLine;
}

interface Write {
  channel: string;
  rule: WriteRule;
  payload: unknown;
}

interface Allowed {
  caps: CapabilitiesView;
  action: Action;
  binding: DraftBinding | null;
}

const RULES: ReadonlyMap<string, WriteRule> = new Map(Object.entries(WRITES));

async function orUndecided<T>(channel: string, stage: () => Promise<T>): Promise<T | WriteRefusal> {
  try {
    return await stage();
  } catch {
    return refusal('undecided', { channel });
  }
}

async function allow({ channel, rule, payload }: Write, deps: WriteGuardDeps): Promise<Allowed | WriteRefusal> {
  const caps = deps.getCapabilities();
  let binding: DraftBinding | null = null;
  const stateOf: ReadDraftState = async (slug) => {
    binding = Object.freeze({ ...(await deps.draftState(slug)) });
    return binding.state;
  };
  const action = typeof rule.action === 'string' ? rule.action : await rule.action(fieldsOf(payload), stateOf);
  if (caps.can[action] === true) return { caps, action, binding };
  const refused = refusal(caps.reason === 'library-moved' ? 'library-moved' : action, {
    channel,
    action,
    position: caps.position,
  });
  deps.opinions?.verdict({ channel, payload, caps, draft: binding, after: null }, refused);
  return refused;
}

/** The role is read again: it may have changed while the draft state was read from disk. */
function rewritten(payload: PlainRecord, rule: WriteRule, { binding }: Allowed, deps: WriteGuardDeps): PlainRecord {
  const own = Object.entries(payload).filter(([key]) => key !== DRAFT_KEY && key !== ROUTE_KEY);
  return {
    ...Object.fromEntries(own),
    ...rule.adjust?.(payload, deps.getCapabilities().can),
    ...(binding && { [DRAFT_KEY]: binding }),
  };
}

/** The payload that the handler gets, or the reply that the page gets instead. */
async function admit(write: Write, deps: WriteGuardDeps): Promise<{ payload: unknown } | WriteRefusal> {
  const { channel, rule } = write;
  const allowed = await allow(write, deps);
  if ('refused' in allowed) return allowed;

  const record = isRecord(write.payload) ? rewritten(write.payload, rule, allowed, deps) : null;
  const { policy, library } = deps.route();
  const proposal = channel === 'document-commit-version' && record?.asProposal === true;
  const lane = libraryLane(library);
  const route = writeRoute({ ...allowed, policy, lane, edit: rule.edit === true, proposal });

  const facts = { channel, payload: write.payload, caps: allowed.caps, draft: allowed.binding, after: record };
  const isDisputed =
    deps.opinions?.verdict(facts, null) || deps.opinions?.routed(facts, { policy, library, lane, route });
  if (isDisputed) return refusal('undecided', { channel });
  if (route === 'lane-unknown') return refusal('lane-unknown', { channel });
  if (route !== 'review') return { payload: record ?? write.payload };
  if (!rule.heldInReview) return refusal('review-only', { channel });
  return record ? { payload: { ...record, [ROUTE_KEY]: REVIEW_MARK } } : refusal('undecided', { channel });
}

/** Whether the role would allow this request; nothing is adjusted, routed or run. */
export async function decide(
  channel: ChannelName,
  payload: unknown,
  deps: WriteGuardDeps,
): Promise<WriteRefusal | null> {
  const rule = RULES.get(channel);
  if (!rule) return null;
  const verdict = await orUndecided(channel, () => allow({ channel, rule, payload }, deps));
  return 'refused' in verdict ? verdict : null;
}

/** Puts the guard in front of every listener whose channel has a write rule. */
export function withWriteGuard(
  register: Register,
  deps: WriteGuardDeps,
  writes: Pick<RunningWrites, 'areRefused' | 'asWrite'> = createRunningWrites(deps.log),
): Register {
  return (channel, listener) => {
    const rule = RULES.get(channel);
    // It restores a package, and asks `decide` for itself.
    if (channel === 'document-edit-cancel') {
      return register(channel, (...call) =>
        writes.areRefused() ? listener(...call) : writes.asWrite(channel, () => listener(...call)),
      );
    }
    if (!rule) return register(channel, listener);

    function refuse(refused: WriteRefusal): WriteRefusal {
      deps.log(`[write-guard] ${channel}: refused (${refused.code})`);
      return refused;
    }

    const guarded = async (...[message, payload, ...rest]: Parameters<Listener>) => {
      const verdict = await orUndecided(channel, () => admit({ channel, rule, payload }, deps));
      return 'refused' in verdict ? refuse(verdict) : listener(message, verdict.payload, ...rest);
    };

    register(channel, (...call) =>
      writes.areRefused()
        ? refuse(refusal('library-moving', { channel }))
        : writes.asWrite(channel, () => guarded(...call)),
    );
  };
}
