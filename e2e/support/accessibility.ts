import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { Page } from '@playwright/test';
import type { AxeResults, RunOptions } from 'axe-core';

const AXE = createRequire(import.meta.url).resolve('axe-core/axe.min.js');

declare const axe: { run(context: Document, options: RunOptions): Promise<AxeResults> };

const OPTIONS: RunOptions = {
  resultTypes: ['violations'],
  // This rule does not see labels that are scrolled out of view. Another rule checks that fields have names.
  rules: { 'label-title-only': { enabled: false } },
};

/** Serious accessibility faults of the page as it is shown now, a line for each. */
export async function findFaults(page: Page): Promise<string[]> {
  const isLoaded = await page.evaluate(() => 'axe' in globalThis);
  if (!isLoaded) await page.evaluate(await readFile(AXE, 'utf8'));
  const { violations } = await page.evaluate((options) => axe.run(document, options), OPTIONS);
  const faults = violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => `${id}: ${nodes.map(({ target }) => target.join(' ')).join(', ')}`);
  const texts = await heardTexts(page);
  const letters = texts.map((text) => (text.length === 1 ? text : ' ')).join('');
  const spelled = letters.match(/\d*[a-z]\w{4,}/gi) ?? [];
  const broken = texts.filter((text) => text.includes('\u200B'));
  return [...faults, ...[...spelled, ...broken].map((text) => `heard in pieces: ${text}`)];
}

/** The texts on which a screen reader stops, one after another. */
export async function heardTexts(page: Page): Promise<string[]> {
  const browser = await page.context().newCDPSession(page);
  const { nodes } = await browser.send('Accessibility.getFullAXTree');
  await browser.detach();
  return nodes
    .filter(({ role, ignored }) => role?.value === 'StaticText' && !ignored)
    .map(({ name }) => String(name?.value));
}
