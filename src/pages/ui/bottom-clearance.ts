// How far the bars that float over the bottom of the window reach up, as the style variable --bottom-clear.

const BOTTOM_BARS = '[data-bottom-bar]';
/** A bar that ends further above the window's edge is not a bottom bar. */
const EDGE = 8;

function bottomClearanceHeight(bars: readonly DOMRect[], windowHeight: number): number {
  const atTheEdge = bars.filter((bar) => bar.width > 0 && bar.height > 0 && bar.bottom >= windowHeight - EDGE);
  return Math.ceil(Math.max(0, ...atTheEdge.map((bar) => windowHeight - bar.top)));
}

/** Measures at once, then at most once a frame while the page changes. Returns the function that stops it. */
export function watchBottomClearance(): () => void {
  let frame = 0;
  function measure() {
    frame = 0;
    const bars = [...document.querySelectorAll(BOTTOM_BARS)].map((bar) => bar.getBoundingClientRect());
    document.documentElement.style.setProperty('--bottom-clear', `${bottomClearanceHeight(bars, innerHeight)}px`);
  }
  function schedule() {
    frame ||= requestAnimationFrame(measure);
  }
  const observer = new MutationObserver(schedule);
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ['class', 'style', 'hidden'] });
  addEventListener('resize', schedule);
  measure();
  return () => {
    observer.disconnect();
    removeEventListener('resize', schedule);
    cancelAnimationFrame(frame);
  };
}
