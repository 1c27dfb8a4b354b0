// The public board of feature requests, which lives at the service.

import type { PlainRecord } from '../plain.ts';

export const REQUEST_LENGTH = Object.freeze({ min: 3, max: 4000 });

/** In the order in which the board shows them. */
export const BOARD_STATUSES = Object.freeze(['in_progress', 'planned', 'open', 'shipped'] as const);

export const BOARD_STATUS_LABELS: Readonly<Record<string, string>> = Object.freeze({
  in_progress: 'In progress',
  planned: 'Planned',
  open: 'Open',
  shipped: 'Shipped',
});

export interface BoardRequest {
  id: string;
  title: string;
  status: string;
  vote_count: number;
  has_voted: boolean;
}

export interface BoardReply {
  ok: boolean;
  /** The service's; 401 without a sign-in, and 0 when no answer came. */
  status: number;
  data: PlainRecord | null;
  error: string | null;
}

export interface BoardRequests {
  'board-list-public': { args: []; reply: BoardReply };
  'board-submit': { args: [{ text: string }]; reply: BoardReply };
  /** Takes a standing vote back. */
  'board-vote': { args: [{ id: string }]; reply: BoardReply };
}

export function sortBoardRequests(requests: readonly BoardRequest[]): BoardRequest[] {
  const order: readonly string[] = BOARD_STATUSES;
  const rank = ({ status }: BoardRequest) => (order.includes(status) ? order.indexOf(status) : order.length);
  return requests.toSorted(
    (a, b) =>
      rank(a) - rank(b) || b.vote_count - a.vote_count || a.title.toLowerCase().localeCompare(b.title.toLowerCase()),
  );
}
