const SIDE = 88;
/** The app's sign, a fortress wall in a square of 88 units: the wall, its shadow, its foot. */
const SIGN = [
  { path: 'M44 17 69 36v10L44 29 19 46V36z', opacity: '' },
  { path: 'M44 36 69 54v10L44 48 19 64V54z', opacity: ' opacity=".72"' },
  { path: 'M44 55 56 64 44 72 32 64z', opacity: ' opacity=".5"' },
];

/** All of the sign in one path, for a coin. */
export const SIGN_PATH = SIGN.map(({ path }) => path).join(' ');

/** The gradient behind the sign, from the upper left to the lower right corner. */
export const GROUND_COLORS = ['#4fe39a', '#0fb864'] as const;

export interface LogoShape {
  /** The radius of the background's corners. If it is missing, the logo has no background. */
  readonly corner?: number;
  /** The space around the logo. The logo's own side has 88 units. */
  readonly margin?: number;
}

/** The logo as an SVG. */
export function drawLogo({ corner, margin = 0 }: LogoShape): string {
  const [from, to] = GROUND_COLORS;
  const ground = `  <defs><linearGradient id="g" x1="0" y1="0" x2="1" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient></defs>
  <rect width="${SIDE}" height="${SIDE}" rx="${corner}" fill="url(#g)"/>
`;
  const sign = SIGN.map(({ path, opacity }) => `  <path d="${path}" fill="#fff"${opacity}/>\n`).join('');
  const start = margin ? `${-margin} ${-margin}` : '0 0';
  const side = SIDE + 2 * margin;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${start} ${side} ${side}">
${corner === undefined ? '' : ground}${sign}</svg>
`;
}
