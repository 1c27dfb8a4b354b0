// The pictures of the cards. Each is asked for once, and again only when its package has changed.

import type { ArrivalItem, ThumbReply } from '../../../shared/requests/review.ts';
import { type ArrivalGroup, CARD_SHEETS } from '../../rules/review/cards.ts';
import { frameImageUrl } from '../../sheet/picture.ts';
import type { App } from '../app.ts';

export interface CardPicture {
  /** Its place in the store. */
  key: string;
  /** Changes whenever it has to be asked for again. */
  request: string;
  ask(bridge: App['bridge']): Promise<ThumbReply>;
}

/** A card shows the first picture only. None for an SOP without pictures. */
export function picturesOfSop({ id, thumbs, mtimeMs }: ArrivalItem): CardPicture[] {
  return thumbs.slice(0, 1).map((stepId) => ({
    key: `${id}/${stepId}`,
    request: `${id}/${stepId}/${mtimeMs}`,
    ask: (bridge) => bridge.arrivalsThumb(id, stepId),
  }));
}

export function picturesOfGroup({ id, members, total, titles }: ArrivalGroup): CardPicture[] {
  if (members.length > 0) return members.flatMap(picturesOfSop).slice(0, CARD_SHEETS);
  return Array.from({ length: Math.min(total, CARD_SHEETS) }, (_, index) => ({
    key: `${id}#${index}`,
    request: `${id}#${index}/${titles[index]}`,
    ask: (bridge) => bridge.arrivalsProcessThumb(id, index),
  }));
}

export async function needPicture(
  { stores: { review }, bridge }: App,
  { key, request, ask }: CardPicture,
): Promise<void> {
  const show = review.beginThumb(key, request);
  if (!show) return;
  const reply = await ask(bridge).catch(() => null);
  show(reply?.ok ? frameImageUrl(reply.path) : null);
}
