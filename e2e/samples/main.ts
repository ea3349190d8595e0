/**
 * Starts the sample app named by the `sample` query parameter, or else by session storage, and
 * lists links when that name is unknown. Only the chosen app is imported.
 */
export {};

/** One small app per subject, for the browser tests and `npm run samples`. `/?sample=navigation` starts the first. */
const samples: Record<string, () => Promise<{ start(): Promise<unknown> }>> = {
  navigation: () => import('./navigation/sample'),
  frame: () => import('./frame/sample'),
  gallery: () => import('./gallery/sample'),
  overlays: () => import('./overlays/sample'),
  'mini-app': () => import('./mini-app/sample'),
};

const sample = new URLSearchParams(location.search).get('sample') ?? sessionStorage.getItem('sample') ?? '';
// Kept so that a reload at an address without the query starts the same sample.
sessionStorage.setItem('sample', sample);
if (samples[sample])
  samples[sample]()
    .then((app) => app.start())
    .catch((error: unknown) => console.error(error));
else
  for (const name of Object.keys(samples)) {
    const link = Object.assign(document.createElement('a'), { href: `/?sample=${name}`, textContent: name });
    document.body.append(link, document.createElement('br'));
  }
