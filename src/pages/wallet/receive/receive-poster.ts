/*
 * Paints a fixed layout of 375 by 547 design pixels onto a new canvas, from top to bottom. The
 * logo and the QR code are loaded first. After that, `y` holds the top of the next element, and
 * each step moves it on by the height used plus a gap. The text helpers leave their font and fill
 * colour on the shared context, so each shape sets its own colour before it is filled.
 */
import { buildQrCodeSvg } from '#ui-kit/images/qr-code-svg';

// Sizes and positions, in design pixels
const WIDTH = 375;
const HEIGHT = 547;
const LOGO = 60;
const CARD = 278;
const CARD_INSET = 24;
const TEXT_LEFT = 48;

const HEADLINE: CanvasTextStyle = { fontSize: 16, fontWeight: 600, lineHeight: 22, textAlign: 'center' };
const LABEL: CanvasTextStyle = { fontSize: 12, fontWeight: 400, lineHeight: 17, textAlign: 'left' };
const TEXT: CanvasTextStyle = { fontSize: 14, fontWeight: 400, lineHeight: 20, textAlign: 'left' };

interface CanvasTextStyle {
  readonly fontSize: number;
  readonly fontWeight: number;
  readonly lineHeight: number;
  readonly textAlign: CanvasTextAlign;
}

/** Draws an address as a picture to share: as a QR code and as text, below the app's logo. */
export async function drawReceivePoster(address: string): Promise<HTMLCanvasElement> {
  // Whole device pixels for each design pixel: a ratio of 2.6 gives 3. A ratio of 0.4 would round
  // to 0 and leave an empty canvas, so 1 is the least.
  const scale = Math.max(1, Math.round(devicePixelRatio));
  const qrCodeSide = CARD - 2 * CARD_INSET;
  // Built for its final size in device pixels: the side is 278 - 2 * 24 = 230, so 690 at a scale
  // of 3.
  const svg = buildQrCodeSvg({
    text: address,
    size: qrCodeSide * scale,
    padding: 0,
    ecl: 'L',
    color: '#000000',
    background: '#ffffff',
  });
  const [logo, qrCode] = await Promise.all([
    getImageInfo('/assets/images/logo.svg'),
    getImageInfo(`data:image/svg+xml;base64,${btoa(svg)}`),
  ]);

  const canvas = document.createElement('canvas');
  canvas.width = WIDTH * scale;
  canvas.height = HEIGHT * scale;
  const context = canvas.getContext('2d')!;
  // Must follow the size assignments, because setting a canvas's size resets its transform. All
  // later coordinates are design pixels.
  context.scale(scale, scale);
  const centred = (width: number) => (WIDTH - width) / 2;

  context.fillStyle = '#fff4e2';
  context.fillRect(0, 0, WIDTH, HEIGHT);
  let y = 32;
  context.drawImage(logo, centred(LOGO), y, LOGO, LOGO);
  y += LOGO + 12;
  const headline = $localize`:@@receive.posterHeadline:Open Ravelin [Scan]`;
  renderCanvasText(context, headline, WIDTH / 2, y, HEADLINE);
  y += HEADLINE.lineHeight + 24;

  context.fillStyle = '#ffffff';
  context.beginPath();
  context.roundRect(centred(CARD), y, CARD, CARD, 8);
  context.fill();
  context.drawImage(qrCode, centred(qrCodeSide), y + CARD_INSET, qrCodeSide, qrCodeSide);
  y += CARD + 24;

  renderCanvasText(context, $localize`:@@receive.posterLabel:Receiver`, TEXT_LEFT, y, LABEL);
  y += LABEL.lineHeight + 6;
  // Here `y` is 475, so three lines of 20 end at 535, within the height of 547.
  renderCanvasMultiLineText(context, address, TEXT_LEFT, y, TEXT, CARD);
  return canvas;
}

function setCanvasFont(context: CanvasRenderingContext2D, style: CanvasTextStyle): void {
  // Phones without the first font use the fonts of the page, which fit the language.
  const { fontFamily } = getComputedStyle(document.body);
  context.font = `${style.fontWeight} ${style.fontSize}px PingFangSC, ${fontFamily}`;
  context.fillStyle = '#222222';
  context.textAlign = style.textAlign;
  // `renderCanvasText` relies on this: it adds half the line height, so that its callers can pass
  // the top of a line.
  context.textBaseline = 'middle';
}

function renderCanvasText(
  context: CanvasRenderingContext2D,
  text: string,
  x: number,
  y: number,
  style: CanvasTextStyle,
): void {
  setCanvasFont(context, style);
  context.fillText(text, x, y + style.lineHeight / 2);
}

/** Breaks the text between any two characters, into lines of about the same length: an address has no words. */
function renderCanvasMultiLineText(
  context: CanvasRenderingContext2D,
  text: string,
  x: number,
  y: number,
  style: CanvasTextStyle,
  maxWidth: number,
): void {
  setCanvasFont(context, style);
  // Needs the font set above, because the width depends on it. A text 600 wide gives ceil(600 /
  // 278) = 3 lines, and 34 characters then split into 12, 12 and 10. An empty text has no width,
  // so the count is 0 and nothing is drawn.
  const count = Math.ceil(context.measureText(text).width / maxWidth);
  const length = Math.ceil(text.length / count);
  for (let index = 0; index < count; index++) {
    const line = text.slice(index * length, (index + 1) * length);
    renderCanvasText(context, line, x, y + index * style.lineHeight, style);
  }
}

async function getImageInfo(source: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = source;
  // Rejects if the source cannot be loaded or decoded, and then no poster is drawn.
  await image.decode();
  return image;
}
