/** At an iPhone's usual size, text has the sizes of the style sheets. In px. */
const USUAL = 17;
/** What small screens hold. Who needs more can pinch. */
const LARGEST = 1.5;

/**
 * Enlarges the page's text as the phone does its own. Android does so by itself; an iPhone tells its size only by a font,
 * which a hidden element has. Below 16 px, a field would have the page zoomed when it gets the focus: text never shrinks.
 */
export function followTextSize(): void {
  if (!CSS.supports('-webkit-touch-callout', 'none')) return; // only iPhones and iPads know it
  const sample = document.createElement('i');
  sample.style.cssText =
    'position: fixed; visibility: hidden; width: 1em; font: -apple-system-body; -webkit-text-size-adjust: 100%';
  document.body.append(sample);
  new ResizeObserver(() => {
    const scale = Math.min(Math.max(sample.offsetWidth / USUAL, 1), LARGEST);
    document.body.style.setProperty('-webkit-text-size-adjust', `${scale * 100}%`);
  }).observe(sample);
}
