// Japanese, Korean and Chinese on a computer that has no font for them. The rules for our own are long, so a page
// reads them only where they are needed, and only once it has nothing else to do.

const SCRIPTS = [
  { sample: 'あ', load: () => import('@fontsource-variable/noto-sans-jp/wght.css') },
  { sample: '한', load: () => import('@fontsource-variable/noto-sans-kr/wght.css') },
  { sample: '这', load: () => import('@fontsource-variable/noto-sans-sc/wght.css') },
];
/** No font has it, so it is drawn as the box that stands for a missing letter. */
const NO_LETTER = '\u{10FFFF}';

function loadWhatIsMissing(): void {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d');
  if (!canvas) return;
  canvas.font = '40px system-ui';
  const shapeOf = (letter: string) => {
    const { width, actualBoundingBoxAscent, actualBoundingBoxRight } = canvas.measureText(letter);
    return String([width, actualBoundingBoxAscent, actualBoundingBoxRight]);
  };
  for (const { sample, load } of SCRIPTS) {
    if (shapeOf(sample) === shapeOf(NO_LETTER)) load().catch((error) => console.warn('A font did not load:', error));
  }
}

export const addFallbackFonts = (): void => void requestIdleCallback(loadWhatIsMissing, { timeout: 2000 });
