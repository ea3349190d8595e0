import { md5 } from '@noble/hashes/legacy.js';
import { encodeStringToUTF8 } from '#toolkit/bytes';

const SIZE = 64;

/** Draws a logo for an asset, and returns it as a data URL: a square in the asset's own colours, with its name. */
export function generatedLogo(assetType: string, magic: string): string {
  const [red, green, blue] = md5(encodeStringToUTF8(`${magic}/${assetType}`));
  const isLight = 0.299 * red + 0.587 * green + 0.114 * blue >= 192;
  const fontSize = assetType.length < 4 ? 20 : assetType.length === 4 ? 16 : 12;
  const background = `linear-gradient(to bottom, rgb(${red},${green},${blue}) 0%, rgb(${green},${red},${blue}) 100%)`;
  const text =
    `<text font-size="${fontSize}" x="${SIZE / 2}" y="${SIZE / 2 + 2}" dominant-baseline="middle" text-anchor="middle" ` +
    `fill="${isLight ? 'rgb(33,33,33)' : 'rgb(255,255,255)'}">${escapeXml(assetType)}</text>`;
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE}" height="${SIZE}" style="background:${background}">` +
    `${text}</svg>`;
  return `data:image/svg+xml;utf8,${encodeURIComponent(svg)}`;
}

/** Escapes an asset's name, which can be any text that a server sends. */
function escapeXml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
