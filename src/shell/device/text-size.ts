/** An iPhone's default text size, in px. Above it, the app's text is enlarged, too. */
const USUAL = 17;
/** The largest scale that fits small screens. Users can still zoom in. */
const LARGEST = 1.5;

/**
 * Enlarges the page's text as the phone enlarges its own. Android does so by itself. An iPhone reveals its text size
 * only in the font of an element, so this adds a hidden one. Text never shrinks: iPhones zoom into a focused field
 * whose text is smaller than 16 px.
 */
export function followTextSize(): void {
  if (!CSS.supports('-webkit-touch-callout', 'none')) return; // only iPhones and iPads have this property
  const sample = document.createElement('i');
  sample.style.cssText =
    'position: fixed; visibility: hidden; width: 1em; font: -apple-system-body; -webkit-text-size-adjust: 100%';
  document.body.append(sample);
  new ResizeObserver(() => {
    const scale = Math.min(Math.max(sample.offsetWidth / USUAL, 1), LARGEST);
    document.body.style.setProperty('-webkit-text-size-adjust', `${scale * 100}%`);
  }).observe(sample);
}
