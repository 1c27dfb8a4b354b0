// How the toy's cards drift, bounce, make room for each other and follow the pointer. Bodies are changed in place:
// they live outside what React draws, and are written straight into their elements at every frame.

import { clamp } from '../../../shared/numbers.ts';

export const CARD_SIZE = Object.freeze({ w: 172, h: 112 });
export const CARD_PALETTE_SIZE = 7;

/** Speeds in pixels a second. */
const CARD_PHYSICS = Object.freeze({
  initialSpeed: 140,
  friction: 2.2,
  restitution: 0.42,
  maxThrow: 1600,
  spin: 0.18,
  separation: 0.9,
  restSpeed: 6,
});
const CLICK = Object.freeze({ maxPx: 5, maxMs: 350 });
const LONGEST_STEP_S = 0.05;
const THROW_WINDOW_MS = 100;

export interface Area {
  w: number;
  h: number;
}

/** Where the pointer was, and when. */
interface Sample {
  x: number;
  y: number;
  t: number;
}

export interface CardBody {
  x: number;
  y: number;
  vx: number;
  vy: number;
  /** In degrees. */
  rot: number;
  /**
   * Null while the card is free. The offset runs from the card's corner to the pointer, and the
   * samples are ordered oldest first.
   */
  held: { offset: { x: number; y: number }; pressAt: Sample; samples: Sample[] } | null;
}

const AXES = [
  { at: 'x', speed: 'vx', size: 'w' },
  { at: 'y', speed: 'vy', size: 'h' },
] as const;

type Axis = (typeof AXES)[number];

/**
 * The furthest left or top a card may have: 900 - 172 = 728 across. On a stage smaller than a card
 * it is 0, which keeps the range valid.
 */
const wallOf = (area: Area, { size }: Axis) => Math.max(0, area[size] - CARD_SIZE[size]);
const inside = (position: number, area: Area, axis: Axis) => clamp(position, 0, wallOf(area, axis));
const cardSpeed = ({ vx, vy }: CardBody) => Math.hypot(vx, vy);

const isCardClick = (movedPx: number, heldMs: number): boolean => movedPx < CLICK.maxPx && heldMs < CLICK.maxMs;

export const cardsAtRest = (cards: CardBody[]): boolean =>
  cards.every((card) => !card.held && cardSpeed(card) < CARD_PHYSICS.restSpeed);

export function layoutCards(count: number, area: Area, { rand = Math.random, reduced = false } = {}): CardBody[] {
  // Chosen to make the cells roughly square: 8 cards on 900 by 500 give the root of 14.4, rounded
  // to 4 columns, so 2 rows.
  const columns = Math.max(1, Math.round(Math.sqrt((count * area.w) / Math.max(1, area.h))));
  const cell = { w: area.w / columns, h: area.h / Math.ceil(count / columns) };
  // The card's middle strays from the cell's middle by up to 15% of the cell, and is then kept on
  // the stage.
  const place = (index: number, axis: Axis) =>
    inside((index + 0.5 + (rand() - 0.5) * 0.3) * cell[axis.size] - CARD_SIZE[axis.size] / 2, area, axis);

  return Array.from({ length: count }, (_, at) => {
    const [x, y] = [place(at % columns, AXES[0]), place(Math.floor(at / columns), AXES[1])];
    const angle = rand() * 2 * Math.PI;
    if (reduced) return { x, y, vx: 0, vy: 0, rot: 0, held: null };
    const speed = CARD_PHYSICS.initialSpeed * (0.6 + 0.4 * rand());
    return { x, y, vx: Math.cos(angle) * speed, vy: Math.sin(angle) * speed, rot: (rand() - 0.5) * 8, held: null };
  });
}

function drift(card: CardBody, dt: number, area: Area, reduced: boolean): void {
  // An exponential slows equally whatever the frame rate: two half steps equal one whole step.
  const slowed = Math.exp(-CARD_PHYSICS.friction * (reduced ? 6 : 1) * dt);
  // The decay alone would never reach zero, so a speed below restSpeed is cut to 0 and the frames
  // can end.
  const damping = cardSpeed(card) * slowed < CARD_PHYSICS.restSpeed ? 0 : slowed;
  for (const axis of AXES) {
    const speed = card[axis.speed] * damping;
    const reached = card[axis.at] + speed * dt;
    card[axis.at] = inside(reached, area, axis);
    // The sign of the correction points back into the stage, and is 0 when no wall was hit. At -5
    // the card is set to 0 and leaves to the right, whatever its speed's sign was.
    const bounce = Math.sign(card[axis.at] - reached);
    card[axis.speed] = bounce === 0 ? speed : bounce * Math.abs(speed) * CARD_PHYSICS.restitution;
  }
  if (!reduced) card.rot += card.vx * CARD_PHYSICS.spin * dt * 0.05;
}

function pushApart(first: CardBody, second: CardBody, dt: number, area: Area): void {
  const overlapOn = ({ at, size }: Axis) => CARD_SIZE[size] - Math.abs(first[at] - second[at]);
  const [across, down] = AXES;
  if (overlapOn(across) <= 0 || overlapOn(down) <= 0) return;
  // They part along the axis with the smaller share of overlap: 86 of 172 across is 0.5, 28 of 112
  // down is 0.25, so they part vertically. A tie also goes to vertical.
  const axis = overlapOn(across) / CARD_SIZE.w < overlapOn(down) / CARD_SIZE.h ? across : down;
  const side = first[axis.at] > second[axis.at] ? 1 : -1;
  // At 60 frames a second each card moves about 6% of the overlap a step, so they glide apart.
  // Only positions change, not speeds.
  const push = side * overlapOn(axis) * 0.5 * CARD_PHYSICS.separation * Math.min(1, 8 * dt);
  if (!first.held) first[axis.at] = inside(first[axis.at] + push, area, axis);
  // A held card does not yield; the free one moves alone.
  if (!second.held) second[axis.at] = inside(second[axis.at] - push, area, axis);
}

export function stepCards(cards: CardBody[], seconds: number, area: Area, { reduced = false } = {}): void {
  // A late frame counts as 0.05 seconds at most, so cards do not leap after a pause.
  const dt = clamp(seconds, 0, LONGEST_STEP_S);
  for (const card of cards) if (!card.held) drift(card, dt, area, reduced);
  for (const [at, first] of cards.entries()) {
    // Starting after the first card handles each pair once.
    for (const second of cards.slice(at + 1)) pushApart(first, second, dt, area);
  }
}

export function grabCard(card: CardBody, pointer: Sample): void {
  const offset = { x: pointer.x - card.x, y: pointer.y - card.y };
  Object.assign(card, { vx: 0, vy: 0, held: { offset, pressAt: pointer, samples: [pointer] } });
}

export function dragCard(card: CardBody, pointer: Sample, area: Area): void {
  const { held } = card;
  if (!held) return;
  for (const axis of AXES) card[axis.at] = inside(pointer[axis.at] - held.offset[axis.at], area, axis);
  // Samples of the last 100 ms stay, and the latest two whatever their age, so a slow drag still
  // has two points to measure between.
  const isRecent = ({ t }: Sample, at: number, all: Sample[]) =>
    pointer.t - t <= THROW_WINDOW_MS || at >= all.length - 2;
  held.samples = [...held.samples, pointer].filter(isRecent);
}

/** Throws the card with the pointer's recent speed, unless the press was a click. */
export function releaseCard(card: CardBody, pointer: Sample, { reduced = false } = {}): { click: boolean } {
  if (!card.held) return { click: false };
  const {
    pressAt,
    samples: [oldest = pressAt],
  } = card.held;
  // Freed before the outcome is known, so a click and a throw both let go.
  card.held = null;
  const click = isCardClick(Math.hypot(pointer.x - pressAt.x, pointer.y - pressAt.y), pointer.t - pressAt.t);
  if (click || reduced) return { click };

  // At least 1 ms, so that two samples at the same time do not divide by zero.
  const seconds = Math.max(1, pointer.t - oldest.t) / 1000;
  const [vx, vy] = [(pointer.x - oldest.x) / seconds, (pointer.y - oldest.y) / seconds];
  // Both speeds shrink by one factor, which keeps the direction. A pointer at rest divides by
  // zero, giving Infinity, and the minimum makes that 1.
  const limit = Math.min(1, CARD_PHYSICS.maxThrow / Math.hypot(vx, vy));
  Object.assign(card, { vx: vx * limit, vy: vy * limit });
  return { click };
}
