// Finding, fetching and installing a newer release. How a check or a download goes is told by the events.

import type { Reply } from '../reply.ts';

export type ReleaseChannel = 'stable' | 'beta';

export const releaseChannelOf = (value: unknown): ReleaseChannel => (value === 'beta' ? 'beta' : 'stable');

/** The refusal of a checkout: trying again will not help. */
export const NOT_PACKAGED = 'Auto-update runs only in a packaged build.';

/** The `error` of a channel that the organisation does not allow. */
export const SET_BY_ORGANIZATION = 'set_by_organization';

export interface UpdateRequests {
  'updates-check': { args: []; reply: Reply };
  'updates-download': { args: []; reply: Reply };
  'updates-install': { args: []; reply: Reply };
  /** Only points the feed; the page saves the preference itself. */
  'updates-set-channel': {
    args: [channel: ReleaseChannel];
    reply: Reply<{ channel: ReleaseChannel }, { channel?: ReleaseChannel; locked?: true }> & { applied: boolean };
  };
}

export interface UpdateEvents {
  'update-checking': Record<string, never>;
  'update-available': { version: string };
  'update-not-available': { version: string };
  'update-download-progress': { percent: number };
  'update-downloaded': { version: string };
  'update-error': { message: string };
}
