/*
 * Describes the app's icons as stacks of coloured shapes, lowest layer first, and gives them their
 * names. The signs in `coins` pass through `coin`, `tab` or `watermark`, which add discs and
 * colours, and end up either in `glyphIcons`, where each layer has a character of the font, or in
 * `pictures`. The two loops at the end run on import and complete `pictures` and `aliases`; the
 * first also fills `statePictures`, which the second reads, so their order matters. Helpers that
 * the tables call before their definition must stay `function` declarations, since a `const` would
 * not be ready yet.
 */
import type { NAMED_COLORS } from '#ui-kit/theme/named-colors';
import { SIGN_PATH } from './app-logo';
import {
  arc,
  box,
  cut,
  disc,
  fit,
  join,
  line,
  outlines,
  packaged,
  path,
  ring,
  type Shape,
  turn,
} from './icon-shapes';

/** A part of an icon with one colour. Only parts in the font can lack `color`: they have the text's colour. */
export interface Layer {
  readonly shape: Shape;
  readonly color?: Color;
  readonly opacity?: number;
}

/**
 * Either a name from the theme or a literal colour. A misspelt theme name is a type error, but
 * after "#" the compiler accepts any text.
 */
type Color = keyof typeof NAMED_COLORS | `#${string}`;

/** Returns a Phosphor icon. With `size`, scales it until its longer side has that size. */
function ph(name: string, size?: number): Shape {
  const shape = packaged('ph', name);
  // Without a size the icon keeps the margins of its own square. `fit` measures the outline alone,
  // so 19 means 19 units of visible sign, centred on the disc.
  return size ? fit(shape, size) : shape;
}

// Coins

/** The colour of a coin's disc, and the sign on it, in parts that can have colours of their own. */
type Coin = readonly [color: Color, ...sign: Shape[]];

/**
 * `satisfies` checks each entry but keeps the exact keys, so a misspelt `coins.…` is a type error.
 * The number of parts in a sign is also its number of layers, and so of characters in the font. In
 * `ovt` the orbit runs from -20 to 290 degrees, which leaves a gap of 50 degrees around -45; the
 * moon at (21.3, 10.8) is about 7.4 units from the centre in that direction, so it sits on the
 * orbit and fills the gap.
 */
const coins = {
  eth: ['ethereum', packaged('coin', 'eth')],
  bnb: ['binance', packaged('coin', 'bnb')],
  trx: ['tron', packaged('coin', 'trx')],
  btc: ['third', packaged('coin', 'btc')],
  usdt: ['#26a17b', packaged('coin', 'usdt')],
  usdc: ['#2775ca', ...dollarParts(packaged('coin', 'usdc'))],
  busd: ['#f0b90b', ...parts(fit(packaged('token', 'busd'), 21), [0], [1], [2], [3])],
  dai: ['#f4b731', packaged('coin', 'dai')],
  fil: ['#0090ff', packaged('coin', 'fil')],
  link: ['#2a5ada', packaged('coin', 'link')],
  comp: ['#00c389', ...parts(packaged('coin', 'comp'), [0], [1], [2])],
  gala: ['title', ...parts(fit(packaged('token', 'gala'), 20), [0], [1], [2])],
  mask: ['#1c68f3', ...parts(fit(packaged('token', 'mask'), 17), [0, 2, 3], [1], [4])],
  matic: ['#8247e5', ...polygonLinks()],

  rvln: ['ravelin', fit(path(SIGN_PATH), 19)],
  // A moon in its orbit. The icon of the chain's second version also has the planet.
  ovt: ['orvane', join(arc(2.6, 7.4, -20, 290), disc(2.7, 21.3, 10.8))],
  ovk: ['orvanev2', join(arc(2.6, 7.4, -20, 290), disc(2.7, 21.3, 10.8), disc(2.7))],
  srlx: ['#e0604c', ...sorrelLeaves()],
  clq: ['caltris', line(2.9, [22, 12], [16, 8.4], [9.6, 12.2], [9.6, 19.8], [16, 23.6], [22, 20])],
  dnm: [
    'dunmore',
    cut(
      path('M11 8h5a8 8 0 0 1 0 16h-5a1.5 1.5 0 0 1-1.5-1.5v-13A1.5 1.5 0 0 1 11 8z'),
      path('M12.5 11H16a5 5 0 0 1 0 10h-3.5z'),
    ),
  ],
  vrlx: ['virelle', join(line(3.2, [9.6, 9.6], [16, 22.6], [22.4, 9.6]), disc(1.9, 16, 11.2))],
  pwz: [
    'pellor',
    line(3, [11.8, 9], [11.8, 23.4]),
    join(line(3, [11.8, 9], [16, 9]), arc(3, 4.1, -90, 90, 16, 13.1), line(3, [11.8, 17.2], [16, 17.2])),
  ],
  zusk: [
    'title',
    join(line(2.8, [10.6, 9.8], [21.4, 9.8], [10.6, 22.2], [21.4, 22.2]), line(2.2, [11.4, 16], [20.6, 16])),
  ],

  // Assets with their chain's colour and their own first letter.
  qrv: ['caltris', join(ring(6.2, 2.9, 16, 15.4), line(2.9, [18, 18.4], [21.8, 22.8]))],
  ybd: ['caltris', join(line(3, [10.4, 9.4], [16, 16.4], [21.6, 9.4]), line(3, [16, 16.4], [16, 23]))],
  wux: ['caltris', line(2.7, [8.4, 10.4], [11.9, 21.6], [16, 12.8], [20.1, 21.6], [23.6, 10.4])],
  hjn: [
    'caltris',
    join(line(3, [11, 9.4], [11, 22.6]), line(3, [21, 9.4], [21, 22.6]), line(3, [11, 16], [21, 16])),
  ],
  xtp: ['virelle', join(line(3, [10.6, 9.8], [21.4, 22.2]), line(3, [21.4, 9.8], [10.6, 22.2]))],
  noxa: ['pellor', line(2.9, [10.8, 22.6], [10.8, 9.4], [21.2, 22.6], [21.2, 9.4])],

  usd: ['fourth', ph('currency-dollar-bold', 21)],
  default: ['subtext', ph('coins-fill', 19)],
} satisfies Record<string, Coin>;

/**
 * Makes one shape from each list of indexes. `[0, 2, 3], [1], [4]` turns five outlines into three
 * parts. A hole must be in the same list as the outline around it, or it becomes a filled shape of
 * its own. The indexes follow the order of the outlines in the icon package, so check them when
 * that package changes; an index past the end throws.
 */
function parts(shape: Shape, ...indexes: number[][]): Shape[] {
  return indexes.map((some) => outlines(shape, ...some));
}

/** The letter of the sign in three pieces, then the two arcs around it. */
function dollarParts(sign: Shape): Shape[] {
  const letter = outlines(sign, 0);
  // The slices overlap by 0.05 units: the first ends at 10.8 and the second starts at 10.75, then
  // 21.25 against 21.2. Slices that only touched could show a hairline where two separately drawn
  // layers meet.
  const slices = [box(0, 0, 32, 10.8), box(0, 10.75, 32, 10.5), box(0, 21.2, 32, 10.8)];
  // Makes five parts in all, so a coin with this sign has six layers, or nine with a chain in its
  // corner.
  return [...slices.map((slice) => letter.intersect(slice)), outlines(sign, 1), outlines(sign, 2)];
}

/** Two open hexagons in one line. */
function polygonLinks(): Shape[] {
  // A corner of a hexagon with a radius of 5. As y points downwards, angles run clockwise and -90
  // is the top.
  const corner = (x: number, y: number, angle: number): [number, number] => [
    x + 5 * Math.cos((angle * Math.PI) / 180),
    y + 5 * Math.sin((angle * Math.PI) / 180),
  ];
  // Five of the six corners, anticlockwise from the upper right; the missing one, at 30 degrees,
  // is where the hexagon stays open.
  const left = [-30, -90, -150, 150, 90].map((angle) => corner(11.3, 13.7, angle));
  // The left hexagon turned by 180 degrees around (16, 16): the two centres add up to (32, 32).
  // Here the corner at -150 degrees is missing. Move both centres together to keep the sign
  // symmetrical.
  const right = [-90, -30, 30, 90, 150].map((angle) => corner(20.7, 18.3, angle));
  const stroke = (...points: [number, number][]) => line(2.1, ...points);
  // Neighbouring strokes share a corner, where their round ends overlap, so the seven parts look
  // like one line. The fourth joins the bottom of the left hexagon to the top of the right one.
  // The first and last strokes stop 3 units from their corner instead of going the full 5 of a
  // side; their ends, 14.2 and 17.8, mirror each other around 16.
  return [
    stroke([left[0][0], 14.2], left[0], left[1]),
    stroke(left[1], left[2]),
    stroke(left[2], left[3], left[4]),
    stroke(left[4], right[0]),
    stroke(right[0], right[1], right[2]),
    stroke(right[2], right[3]),
    stroke(right[3], right[4], [right[4][0], 17.8]),
  ];
}

/** A four-leaved sorrel in a ring. */
function sorrelLeaves(): Shape[] {
  const pair = join(disc(3.3, 11, 11), disc(3.3, 21, 11));
  // The number of parts is fixed by the font. With the disc, `srlx` has five layers and takes
  // 0xe962 to 0xe966, right before `dnm` at 0xe967, and the `wallet-srlx` icons list exactly five
  // characters. A fifth part here would collide with the first and have no character in the
  // others.
  return [ring(13, 1.3), plus(), pair, turn(pair, 180)];
}

function plus(): Shape {
  // The round ends add half the width on each side, so the plus measures 14.4 units and not 12.
  return join(line(2.4, [10, 16], [22, 16]), line(2.4, [16, 10], [16, 22]));
}

const white = (shape: Shape): Layer => ({ shape, color: 'white' });

/** The sign on a disc. With `chain`, that chain's coin is in the corner. */
function coin([color, ...sign]: Coin, chain?: Coin): Layer[] {
  // Each part of the sign becomes a white layer of its own, above the disc.
  const layers = [{ shape: disc(), color }, ...sign.map(white)];
  if (!chain) return layers;
  const [chainColor, ...chainSign] = chain;
  // The white disc of radius 6.6 around this point just reaches the edge of the icon: 25.4 + 6.6 =
  // 32.
  const corner = 25.4;
  // The white disc is 1 unit wider all round than the coloured one, which sets the small coin
  // apart from the large one. The chain's sign is joined into one shape, so the corner adds three
  // layers however many parts that sign has. `busd-bep20` thus has 1 + 4 + 3 = 8 layers, from
  // 0xe986 to 0xe98d, and the next icon starts at 0xe98e.
  return [
    ...layers,
    white(disc(6.6, corner, corner)),
    { shape: disc(5.6, corner, corner), color: chainColor },
    white(fit(join(...chainSign), 7.4, corner, corner)),
  ];
}

/** The icon of a tab: grey, or in colour while the tab is open. */
function tab(sign: readonly Shape[], color: Color = 'subtext'): Layer[] {
  // The disc stays the same in both states and only the sign changes colour, so both have the same
  // number of layers.
  return [{ shape: disc(), color: 'env-2' }, ...sign.map((shape) => ({ shape, color }))];
}

/** A large, nearly transparent sign for the corner of a coloured card. */
const watermark = (...sign: Shape[]): Layer => ({ ...white(fit(join(...sign), 30)), opacity: 0.2 });

// Icons of the font

export interface Glyph extends Layer {
  /**
   * The code point of this layer alone. An icon with several layers needs as many characters,
   * which are drawn on top of each other.
   */
  readonly char: number;
}

/**
 * @param chars the layers' characters, lowest layer first. A single character is for the lowest layer, and the other
 * layers get the characters after it.
 */
function icon(chars: number | readonly number[], ...layers: readonly Layer[]): Glyph[] {
  // With a single character the layers take consecutive ones, so before adding a layer make sure
  // that the next code point is free. A list must be at least as long as the layers: a layer past
  // its end gets `undefined`.
  return layers.map((layer, index) => ({
    ...layer,
    char: typeof chars === 'number' ? chars + index : chars[index],
  }));
}

/**
 * Without a colour the layer still has the key `color`, with the value `undefined`, so test the
 * value and not whether the key exists.
 */
const plain = (char: number, name: string, color?: Color): Glyph[] => icon(char, { shape: ph(name), color });

/** Never change an icon's character: a phone may have the font of one release and the table of another. */
export const glyphIcons: Record<string, readonly Glyph[]> = {
  finger: plain(0xea29, 'fingerprint'),
  del1: plain(0xe900, 'trash'),
  expand: plain(0xe901, 'caret-down-bold', 'subtext'),
  'to-be-posted': plain(0xe902, 'hourglass-medium-fill', 'third'),
  add: plain(0xe906, 'plus-bold'),
  'add-wallet': icon(0xe907, { shape: withPlus(ph('wallet')), color: 'primary' }),
  'add-token': plain(0xe908, 'circles-three-plus', 'primary'),
  'address-book': plain(0xe909, 'address-book'),
  'al-touch-id': plain(0xe90a, 'fingerprint-simple'),
  'al-wallet-password': plain(0xe90b, 'password'),
  back: plain(0xe90c, 'caret-left-bold'),
  'bg-zusk': icon(0xe90d, watermark(coins.zusk[1])),
  'bg-wallet': icon(0xe90f, watermark(ph('wallet-fill'))),
  change: plain(0xe911, 'arrows-clockwise'),
  checked: plain(0xe912, 'check-circle-fill', 'primary'),
  copy: plain(0xe913, 'copy'),
  right: plain(0xe914, 'caret-right-bold', 'subtext'),
  fail: plain(0xe915, 'x-bold'),
  hidden: plain(0xe916, 'eye-closed'),
  history: plain(0xe917, 'clock-counter-clockwise'),
  inquire: plain(0xe918, 'list-magnifying-glass'),
  invite: plain(0xe919, 'user-plus'),
  'language-selected': plain(0xe91a, 'check-bold', 'primary'),
  language: plain(0xe91b, 'translate'),
  'link-1': plain(0xe91c, 'arrow-square-out'),
  lock: plain(0xe91d, 'lock-simple'),
  'manage-wallets': plain(0xe91e, 'cardholder'),
  menu: plain(0xe91f, 'list'),
  mint: plain(0xe920, 'coins'),
  more: plain(0xe921, 'dots-three-bold'),
  next: plain(0xe922, 'arrow-right'),
  nextstep: plain(0xe923, 'arrow-circle-right'),
  'no-data': plain(0xe924, 'tray', 'subtext'),
  receive: plain(0xe925, 'arrow-circle-down-left'),
  scan: plain(0xe928, 'scan'),
  search: plain(0xe929, 'magnifying-glass'),
  share: plain(0xe92a, 'share-network'),
  'trade-failed': plain(0xe9bd, 'x-circle-fill', 'error'),
  'trade-pending': plain(0xe92b, 'clock-fill', 'third'),
  'trade-successful': plain(0xe92c, 'check-circle-fill', 'primary'),
  'trade-time': plain(0xe92d, 'clock', 'subtext'),
  transfer: plain(0xe92e, 'arrow-circle-up-right'),
  version: plain(0xe92f, 'info'),
  visible: plain(0xe930, 'eye'),
  'wallet-hd': plain(0xe931, 'wallet-fill', 'primary'),

  'warn-grey': icon(
    0xe932,
    { shape: disc(14), color: 'subtext' },
    white(line(2.8, [16, 8.6], [16, 17])),
    white(disc(1.8, 16, 22.4)),
  ),
  'add-n': icon(
    0xe903,
    { shape: disc(), color: 'env' },
    { shape: ring(15, 2), color: 'primary' },
    { shape: plus() },
  ),
  choose: icon(0xe926, { ...white(disc()), opacity: 0.217413 }, white(ph('check-bold', 18))),
  del: icon(
    0xe935,
    { shape: disc(13), color: 'subtext' },
    white(line(2.4, [11.5, 11.5], [20.5, 20.5])),
    white(line(2.4, [20.5, 11.5], [11.5, 20.5])),
  ),
  download: icon(
    0xe938,
    { shape: disc(), color: 'primary', opacity: 0.15 },
    {
      shape: join(line(2.4, [16, 7.5], [16, 18]), line(2.4, [11.4, 13.8], [16, 18.4], [20.6, 13.8])),
      color: 'primary',
    },
    { shape: line(2.4, [9.5, 19.5], [9.5, 23.5], [22.5, 23.5], [22.5, 19.5]), color: 'primary' },
  ),
  facebook: icon(0xe93b, white(disc(12.5)), { shape: fit(ph('facebook-logo-fill'), 32), color: '#1877f2' }),
  head: icon(
    0xe940,
    { shape: disc(), color: 'env' },
    { shape: disc(5.6, 16, 12.4), color: 'primary' },
    { shape: disc(11, 16, 30).intersect(disc()), color: 'primary' },
  ),
  help: icon(
    0xe943,
    { shape: disc(14), color: 'env-2' },
    { shape: ph('question-mark-bold', 16), color: 'text' },
  ),
  'pay-record': icon(
    0xe945,
    { shape: disc(), color: 'env-2' },
    { shape: ph('arrow-up-right-bold', 14), color: 'third' },
  ),
  'receive-record': icon(
    0xe947,
    { shape: disc(), color: 'env' },
    { shape: ph('arrow-down-left-bold', 14), color: 'primary' },
  ),
  'set-password': icon(
    0xe949,
    { shape: outlines(ph('shield-duotone'), 0), color: 'primary', opacity: 0.2 },
    { shape: ph('shield'), color: 'primary' },
    { shape: fit(ph('lock-simple-fill'), 12, 16, 15), color: 'primary' },
  ),
  wallet: icon(
    0xe94c,
    { shape: turn(box(7, 4, 18, 12, 2), -8), color: 'third' },
    { shape: turn(box(7.5, 6.5, 18, 12, 2), 4), color: 'secondary' },
    { shape: box(3, 10, 26, 18, 4), color: 'primary' },
    { shape: box(3, 10, 26, 6, 4), color: 'white', opacity: 0.25 },
    { shape: box(20, 16, 10, 7, 3.5), color: 'fourth' },
    { shape: disc(1.7, 24, 19.5), color: 'white' },
    { shape: line(1.4, [6.5, 24.5], [14, 24.5]), color: 'env' },
  ),
  'reduce-n': icon(
    0xe9b6,
    { shape: disc(), color: 'env', opacity: 0.5 },
    { shape: join(ring(15, 2), line(2.4, [10, 16], [22, 16])), color: 'primary', opacity: 0.5 },
  ),
  telegram: icon(
    0xe953,
    { shape: disc(), color: '#26a5e4' },
    white(fit(ph('telegram-logo-fill'), 19, 15, 16)),
  ),
  twitter: icon(0xe955, { shape: disc(), color: '#1d9bf0' }, white(ph('twitter-logo-fill', 20))),
  wechat: icon(0xe957, { shape: disc(), color: '#07c160' }, ...wechatBubbles()),

  trx: icon(0xe95a, ...coin(coins.trx)),
  ovk: icon(0xe95c, ...coin(coins.ovk)),
  ovt: icon(0xe95e, ...coin(coins.ovt)),
  bnb: icon(0xe960, ...coin(coins.bnb)),
  srlx: icon(0xe962, ...coin(coins.srlx)),
  dnm: icon(0xe967, ...coin(coins.dnm)),
  comp: icon(0xe969, ...coin(coins.comp)),
  eth: icon(0xe96d, ...coin(coins.eth)),
  vrlx: icon(0xe96f, ...coin(coins.vrlx)),
  gala: icon(0xe971, ...coin(coins.gala)),
  link: icon(0xe975, ...coin(coins.link)),
  mask: icon(0xe977, ...coin(coins.mask)),
  matic: icon(0xe97b, ...coin(coins.matic)),
  pwz: icon(0xe983, ...coin(coins.pwz)),
  'busd-bep20': icon(0xe986, ...coin(coins.busd, coins.bnb)),
  'link-bep20': icon(0xe98e, ...coin(coins.link, coins.bnb)),
  'usdc-trc20': icon(0xe993, ...coin(coins.usdc, coins.trx)),
  'usdc-bep20': icon(0xe99c, ...coin(coins.usdc, coins.bnb)),
  'usdt-bep20': icon(0xe9a5, ...coin(coins.usdt, coins.bnb)),
  'usdt-erc20': icon(0xe9aa, ...coin(coins.usdt, coins.eth)),
  'usdt-trc20': icon(0xe9af, ...coin(coins.usdt, coins.trx)),
  'wallet-srlx-n': icon([0xe9ee, 0xe9ef, 0xe905, 0xe90e, 0xe910], ...tab(sorrelLeaves())),
  'wallet-srlx-s': icon([0xe9f0, 0xe9f1, 0xe93e, 0xe93f, 0xe9f4], ...tab(sorrelLeaves(), 'primary')),
};

function withPlus(shape: Shape): Shape {
  // Cuts a round hole in the lower right corner first, so that the plus does not run into the
  // icon. The plus reaches 5.25 units from its centre and the hole 6.6, which leaves a gap of 1.35
  // at the tips. The result is a single shape and needs only one character.
  return join(cut(shape, disc(6.6, 25.4, 25.4)), fit(plus(), 10.5, 25.4, 25.4));
}

/** Two speech bubbles with eyes, and a gap between them. */
function wechatBubbles(): Layer[] {
  // A corner radius of half the height, 6.5 of 13, makes the ends of the bubble fully round. The
  // small triangle is its tail.
  const back = join(box(5, 7, 16, 13, 6.5), path('M8 16l-1.4 5.4 5.4-2.2z'));
  const front = join(box(14.4, 14.6, 13.4, 10.8, 5.4), path('M25.4 22l1 4.8-4.6-2z'));
  // The front bubble's box, 1 unit larger on each side: 14.4 - 1 = 13.4, 13.4 + 2 = 15.4, and the
  // radius grows from 5.4 to 6.4. Change it whenever the front bubble moves or changes its size.
  const gap = box(13.4, 13.6, 15.4, 12.8, 6.4);
  // The gap is cut from the back bubble only, so the front one looks nearer. The eyes are holes
  // through which the green disc shows.
  return [
    white(cut(back, gap, disc(1.1, 10.6, 11.8), disc(1.1, 15.4, 11.8))),
    white(cut(front, disc(0.9, 18.8, 18.6), disc(0.9, 23.2, 18.6))),
  ];
}

// Pictures

/** A button of the bottom bar: grey lines, or filled and in colour while its page is open. */
const barButton = (name: string): States => [
  [{ shape: ph(name), color: 'text' }],
  [
    { shape: outlines(ph(`${name}-duotone`), 0), color: 'primary', opacity: 0.25 },
    { shape: ph(name), color: 'primary' },
  ],
];

/**
 * Takes the coin's own colour for the open state and leaves the closed one to the default grey of
 * `tab`.
 */
const coinTab = ([color, ...sign]: Coin): States => [tab(sign), tab(sign, color)];

/**
 * The order counts: the last loop takes the first entry for "-n" and the second for "-s".
 */
type States = readonly [normal: readonly Layer[], selected: readonly Layer[]];

/** Pictures with two states: "-n" after the name is normal, "-s" selected. */
const statePictures: Record<string, States> = {
  'btn-me': barButton('user'),
  'btn-redemption': barButton('coins'),
  'btn-swap': barButton('swap'),
  'btn-wallet': barButton('wallet'),
  'wallet-all': coinTab(['primary', ph('squares-four-fill', 17)]),
  'wallet-default': coinTab(['primary', ph('coins-fill', 19)]),
  'wallet-zusk': coinTab(coins.zusk),
};

/** Names of the chains whose tabs have pictures, by coin. */
const chains = {
  ovt: 'Orvane',
  ovk: 'OrvaneV2',
  eth: 'Ethereum',
  trx: 'Tron',
  bnb: 'Binance',
  dnm: 'Dunmore',
  clq: 'Caltris',
  pwz: 'Pellor Chain',
  vrlx: 'Virelle',
  rvln: 'Ravelin',
} as const;

/**
 * Only a part of the pictures is listed here. The loops below add the cards' signs and both states
 * of each entry in `statePictures` while the module loads, so importers see the full table.
 */
export const pictures: Record<string, readonly Layer[]> = {
  'bg-srlx': [watermark(...sorrelLeaves())],
  'wallet-clq': coin(coins.clq),
  'wallet-usd': coin(coins.usd),
  'OrvaneV2-ovt': coin(coins.ovk),
  'Caltris-clq': coin(coins.clq),
  'Caltris-qrv': coin(coins.qrv),
  'Caltris-ybd': coin(coins.ybd),
  'Caltris-wux': coin(coins.wux),
  'Caltris-hjn': coin(coins.hjn),
  'Binance-fil(bep20)': coin(coins.fil, coins.bnb),
  'Binance-fil': coin(coins.fil),
  'Bitcoin-btc': coin(coins.btc),
  'Ravelin-rvln': coin(coins.rvln),
  default: coin(coins.default),
  'Ethereum-fil': coin(coins.fil),
  'Ethereum-hfil': coin(coins.fil, coins.eth),
  'Virelle-xtp': coin(coins.xtp),
  'Pellor Chain-noxa': coin(coins.noxa),
  'icon-dai': coin(coins.dai),
  'icon-usdc': coin(coins.usdc),
  'icon-zusk': coin(coins.zusk),
  'icon-usdt': coin(coins.usdt),
  'rank-0': [{ shape: ph('trophy-fill'), color: 'invite-rank-one-color' }],
  'rank-1': [{ shape: ph('medal-fill'), color: 'invite-rank-two-color' }],
  'rank-2': [{ shape: ph('medal-fill'), color: 'invite-rank-three-color' }],
};

// Names

/** Further names of an icon. */
export const aliases: Record<string, string[]> = {
  ovt: ['Orvane-ovt'],
  ovk: ['OrvaneV2-ovk'],
  trx: ['Tron-trx'],
  bnb: ['Binance-bnb'],
  srlx: ['Sorrel-srlx'],
  dnm: ['Dunmore-dnm'],
  eth: ['Ethereum-eth'],
  vrlx: ['Virelle-vrlx'],
  pwz: ['Pellor Chain-pwz'],
  'busd-bep20': ['Binance-busd-bep20'],
  'link-bep20': ['Binance-link-bep20'],
  'usdc-bep20': ['Binance-usdc-bep20'],
  'usdc-trc20': ['Tron-usdc-trc20'],
  'usdt-bep20': ['Binance-usdt-bep20'],
  'usdt-erc20': ['Ethereum-usdt-erc20'],
  'usdt-trc20': ['Tron-usdt-trc20'],
  'wallet-srlx-n': ['wallet-Sorrel-n'],
  'wallet-srlx-s': ['wallet-Sorrel-s'],
  'bg-srlx': ['bg-Sorrel-srlx'],
  'bg-clq': ['bg-clqtest', 'bg-Caltris-clqtest'],
  'bg-ovk': ['bg-OrvaneV2-ovt'],
  'wallet-clq': ['wallet-clqtest'],
  'wallet-clq-n': ['wallet-clqtest-n'],
  'wallet-clq-s': ['wallet-clqtest-s'],
  'Caltris-clq': ['Caltris-clqtest'],
  'icon-dai': ['dai', 'Ethereum-dai'],
  'icon-usdc': ['usdc', 'Binance-usdc', 'Ethereum-usdc', 'Tron-usdc'],
  'icon-usdt': ['usdt', 'Binance-usdt', 'Ethereum-usdt', 'Tron-usdt'],
  'icon-zusk': ['zusk', 'OrvaneV2-zusk', 'Caltris-zusk', 'Pellor Chain-zusk', 'Virelle-zusk', 'Ravelin-zusk'],
};

// Gives each of these chains a card sign, a tab in two states, and further names that contain the
// chain's name. It has to come after `aliases`, which it extends, and before the loop that reads
// `statePictures`.
for (const [name, chain] of Object.entries(chains)) {
  // Drops the colour, as a watermark is white. `Object.entries` widens the keys to `string`; the
  // cast restores their type, so that the compiler can check that `coins` has each of them.
  const [, ...sign] = coins[name as keyof typeof chains];
  pictures[`bg-${name}`] = [watermark(...sign)];
  statePictures[`wallet-${name}`] = coinTab(coins[name as keyof typeof chains]);
  // Adds to the names listed above instead of replacing them: `bg-clq` keeps its two and gains
  // `bg-Caltris-clq`. `ovk` is left out because its card already has the name `bg-OrvaneV2-ovt`,
  // with the other coin's ending.
  if (name !== 'ovk') (aliases[`bg-${name}`] ??= []).push(`bg-${chain}-${name}`);
  // These keys must match the names that the next loop gives the pictures: `wallet-clq-n` also
  // becomes `wallet-Caltris-n`.
  for (const state of ['n', 's'])
    (aliases[`wallet-${name}-${state}`] ??= []).push(`wallet-${chain}-${state}`);
}

// Splits each entry into two pictures: `btn-me` becomes `btn-me-n` and `btn-me-s`. The name
// without an ending is not added.
for (const [name, [normal, selected]] of Object.entries(statePictures)) {
  pictures[`${name}-n`] = normal;
  pictures[`${name}-s`] = selected;
}
