/*
 * Walks from the tabs to the identity wallet's recovery phrase, in two stages so that a test can
 * stop at the warning; the buttons are found by their English names.
 */
import { expect, type Page } from '@playwright/test';
import { PASSWORD } from './new-wallet';

/** Opens the warning before the identity wallet's phrase, from the tabs. */
export async function askForPhrase(page: Page): Promise<void> {
  // The password dialog stands between the export button and the warning.
  await page.getByRole('button', { name: 'Manage' }).click();
  await page.getByRole('button', { name: /Identity Wallet/ }).click();
  await page.getByRole('button', { name: /Export Mnemonic/ }).click();
  await page.getByRole('dialog').getByRole('textbox').fill(PASSWORD);
  await page.getByRole('dialog').getByRole('button', { name: 'Confirm' }).click();
  await expect(page.getByRole('button', { name: 'Backup Your Mnemonic Now' })).toBeVisible();
}

/**
 * Returns once the copy button is visible, so the phrase page is open by then.
 */
export async function openPhrase(page: Page): Promise<void> {
  await askForPhrase(page);
  await page.getByRole('button', { name: 'Backup Your Mnemonic Now' }).click();
  await expect(page.getByRole('button', { name: 'Copy The Mnemonic' })).toBeVisible();
}
