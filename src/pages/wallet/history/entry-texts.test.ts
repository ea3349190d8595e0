/*
 * Feeds tables of sample records to the text functions of entry-texts and compares the exact
 * strings they return: amounts, captions with type names, fees read from an entry, and fees read
 * from a Tron receipt. The functions need no services, so each row stands alone. The localize
 * import has to come before entry-texts, which evaluates a `$localize` text while it loads.
 */
import '@angular/localize/init';
import { expect, test } from 'vitest';
import type { ChainTransactionRecord } from '#chains/chain-contract';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { amountChangeOf, captionOf, feeOf, receiptFeeOf, typeNameOf } from './entry-texts';

const { Tron, Ethereum, Ravelin, Virelle } = CHAIN_NAME;
/**
 * Mixed case on purpose: one Ethereum row sends from the lower-case spelling and must still get a
 * minus.
 */
const me = '0xAbCdef0000000000000000000000000000000001';
const you = '0x1111111111111111111111111111111111111112';

// With 6 decimals, 1500000 units become 1.5. Type 0 takes amount and symbol from the entry itself,
// so USDT wins over the owner's TRX; type 1 on Tron reads `amount` and ignores `value`.
test.each<[string, string, Partial<ChainTransactionRecord>, text: string]>([
  [Tron, 'TRX', { type: 0, amount: '1500000', assetSymbol: 'USDT' }, '- 1.5 USDT'],
  [Tron, 'TRX', { type: 1, transaction: { amount: 2_000_000, value: '9' } }, '- 2 TRX'],
  [Tron, 'TRX', { type: 2, transaction: { value: '30', token_symbol: 'USDC' } }, '- 0.00003 USDC'],
  [Tron, 'TRX', { type: 1, transaction: {} }, 'Unknown'],
  [Ethereum, 'ETH', { type: 1, transaction: { value: '1000000' } }, '- 1 ETH'],
  [Ethereum, 'ETH', { type: 2, transaction: { value: 'x', tokenSymbol: 'DAI' } }, 'Unknown'],
  [Ethereum, 'ETH', { type: 1, senderId: me.toLowerCase(), transaction: { value: '0' } }, '- 0 ETH'],
  [Ethereum, 'ETH', { type: 1, senderId: you, transaction: { value: '5000000' } }, '+ 5 ETH'],
])('%s: reads the amount in the form of its server', (chain, symbol, fields, text) => {
  // The row's fields come last, so they can replace the default sender.
  const entry = { decimals: 6, senderId: me, recipientId: you, ...fields } as ChainTransactionRecord;
  expect(amountChangeOf(entry, { chain, symbol, address: me }).text).toBe(text);
});

test.each([
  [Ravelin, 'AST-02', { transferAsset: {} }, '0x11111111...11111112', 'Transfer'],
  [Ravelin, 'BSE-01', { signature: {} }, 'Set transaction password', 'Set transaction password'],
  [Virelle, 'CRT-00', { issueCertificate: {} }, 'Issue certificate', 'Issue certificate'],
  [Ravelin, 'AST-99', {}, 'Unregistered', 'Unregistered'],
])('%s, %s: names the other party of a payment, or else the type', (chain, code, asset, caption, type) => {
  const transaction = { type: `RVLN-RAVELIN-${code}`, senderId: me, recipientId: you, asset };
  const entry = { transaction, senderId: me, recipientId: you } as ChainTransactionRecord;
  expect(captionOf(entry, { chain, symbol: 'RVLN', address: me })).toBe(caption);
  expect(typeNameOf(entry, chain)).toBe(type);
});

// For gas, 21000 * 10 = 210000 units, which is 0.210000 at 6 decimals.
test.each<[string, Partial<ChainTransactionRecord>, text: string]>([
  // If TRX was paid for bandwidth, the fee contains it already.
  [Tron, { type: 1, transaction: { fee: '345000', net_fee: 345_000, net_usage: 0 } }, '0.345000 COIN'],
  [Tron, { type: 1, transaction: { fee: 0, net_usage: 266, energy_usage: 7 } }, '266 Bandwidth, 7 Energy'],
  [Tron, { type: 2, transaction: { fee: '345000' } }, '--'],
  [Ethereum, { type: 0, fee: '1500000' }, '1.500000 COIN'],
  [Ethereum, { type: 2, transaction: { gasUsed: '21000', gasPrice: '10' } }, '0.210000 COIN'],
  [Ravelin, { transaction: { fee: '888' } }, '0.000888 COIN'],
])('%s: shows the fee in the main asset, whatever was sent', (chain, fields, text) => {
  // The entry's 18 decimals differ from the chain's 6, so a fee computed with the sent asset's
  // decimals would fail here.
  const entry = { decimals: 18, ...fields } as ChainTransactionRecord;
  expect(feeOf(entry, { chain: chain as typeof Tron, symbol: 'COIN', decimals: 6 })).toBe(text);
});

// 13000000 + 345000 = 13345000 units, or 13.345000 TRX. The second row paid nothing, so its sum of
// 0 is left out.
test.each([
  [{ energy_fee: 13_000_000, energy_usage_total: 130_000, net_fee: 345_000 }, '13.345000 TRX, 130000 Energy'],
  [{ energy_usage_total: 64_285, net_usage: 345 }, '345 Bandwidth, 64285 Energy'],
])("on Tron, a token transfer's fee includes the bandwidth that was paid: %o", (receipt, text) => {
  expect(receiptFeeOf(receipt, { symbol: 'TRX', decimals: 6 })).toBe(text);
});
