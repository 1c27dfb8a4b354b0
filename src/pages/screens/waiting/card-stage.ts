// Brings the card elements of a stage to life. Frames are drawn only while something moves and the page can be seen.

import {
  CARD_PALETTE_SIZE,
  type CardBody,
  cardsAtRest,
  dragCard,
  grabCard,
  layoutCards,
  releaseCard,
  stepCards,
} from './card-physics.ts';

/** Gives the function that ends it. */
export function animateCards(stage: HTMLElement): () => void {
  // Elements and cards share their index: the card at 3 is drawn into the element at 3.
  const elements = [...stage.querySelectorAll<HTMLElement>('.toy-card')];
  const measure = () => ({ w: stage.clientWidth, h: stage.clientHeight });
  const motion = { reduced: matchMedia('(prefers-reduced-motion: reduce)').matches };
  const listening = new AbortController();
  const { signal } = listening;
  let area = measure();
  const cards = layoutCards(elements.length, area, motion);
  // The frame that is waiting, or null. It keeps start from running a second loop beside the
  // first.
  let frame: number | null = null;
  let raised = 0;

  function draw() {
    for (const [at, { x, y, rot }] of cards.entries()) {
      elements[at]?.style.setProperty(
        'transform',
        `translate(${x.toFixed(1)}px, ${y.toFixed(1)}px) rotate(${rot.toFixed(2)}deg)`,
      );
    }
  }

  function nextFrame(lastAt?: number) {
    frame = requestAnimationFrame((now) => {
      // The first frame after a start has no earlier time and counts 0 seconds, so a pause is not
      // made up for.
      stepCards(cards, (now - (lastAt ?? now)) / 1000, area, motion);
      draw();
      // Must come before the next request. Afterwards it would wipe the new frame's number, and
      // stop could no longer cancel it.
      frame = null;
      // A held card is not at rest, so the loop goes on during a drag and draws what dragCard
      // changes.
      if (!cardsAtRest(cards)) nextFrame(now);
    });
  }

  function start() {
    if (frame === null && !document.hidden) nextFrame();
  }

  function stop() {
    if (frame !== null) cancelAnimationFrame(frame);
    frame = null;
  }

  function followPointer(element: HTMLElement, card: CardBody) {
    // Only differences between samples count, so the window's coordinates serve.
    const sample = ({ clientX, clientY, timeStamp }: PointerEvent) => ({ x: clientX, y: clientY, t: timeStamp });
    function grab(event: PointerEvent) {
      event.preventDefault();
      // The card keeps receiving the pointer's moves and release even when the pointer leaves it.
      element.setPointerCapture(event.pointerId);
      // The count only rises, so the card grabbed last lies on top.
      element.style.zIndex = String(++raised);
      element.classList.add('toy-card-held');
      grabCard(card, sample(event));
      start();
    }
    function release(event: PointerEvent) {
      element.classList.remove('toy-card-held');
      // A cancelled pointer ends here too. Only a click goes on to recolour, and colour 6 wraps to
      // 0.
      if (!releaseCard(card, sample(event), motion).click) return;
      element.dataset.color = String((Number(element.dataset.color) + 1) % CARD_PALETTE_SIZE);
    }
    element.addEventListener('pointerdown', grab, { signal });
    element.addEventListener('pointermove', (event) => dragCard(card, sample(event), area), { signal });
    element.addEventListener('pointerup', release, { signal });
    element.addEventListener('pointercancel', release, { signal });
  }

  function resized() {
    area = measure();
    // Even resting cards need a step here: it brings those beyond the new edge back inside.
    start();
  }

  for (const [at, element] of elements.entries()) if (cards[at]) followPointer(element, cards[at]);
  window.addEventListener('resize', resized, { signal });
  document.addEventListener('visibilitychange', () => (document.hidden ? stop() : start()), { signal });
  draw();
  start();
  return () => {
    // Listeners go first, then the waiting frame, so nothing can start the loop again.
    listening.abort();
    stop();
  };
}
