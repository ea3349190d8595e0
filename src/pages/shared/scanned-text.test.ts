import { expect, test } from 'vitest';
import { parseScannedText, readScannedAddress, readScannedInviteCode } from './scanned-text';

test.each<[text: string, address: unknown, inviteCode?: string]>([
  [' TXozF9PxX77L\n', { address: 'TXozF9PxX77L' }],
  // Codes of other wallets. Some ask for another network or a token: their address must not be used without that.
  ['ethereum:0x7FA4', { address: '0x7FA4', chainName: 'Ethereum' }],
  ['ethereum:0x7FA4@1', { address: '0x7FA4', chainName: 'Ethereum' }],
  ['tron:TXozF9PxX77L', { address: 'TXozF9PxX77L', chainName: 'Tron' }],
  ['ethereum:0x7FA4@56', { address: 'ethereum:0x7FA4@56' }],
  ['ethereum:0x7FA4/transfer?uint256=1', { address: 'ethereum:0x7FA4/transfer?uint256=1' }],
  [
    '{"protocal":"address","address":"T1","amount":"0.5","assetType":"USDT","chainName":"Tron"}',
    { address: 'T1', amount: '0.5', assetType: 'USDT', chainName: 'Tron' },
  ],
  // Anyone can print a code: values that are not texts are ignored, and an address is required.
  ['{"protocal":"address","address":"T1","amount":5,"chainName":""}', { address: 'T1' }],
  ['{"protocal":"address","address":{"toString":1}}', undefined],
  ['{"protocal":"inviteCode","inviteCode":"007"}', undefined, '007'],
  ['{"protocal":"inviteCode","inviteCode":"A1. Your wallet is at risk: call 555-0100"}', undefined],
  ['{"address":"T1"}', undefined],
  ['12345', undefined],
  ['null', undefined],
])('reads %s', (text, address, inviteCode) => {
  const scanned = parseScannedText(text);
  expect(readScannedAddress(scanned)).toEqual(address);
  expect(readScannedInviteCode(scanned)).toBe(inviteCode);
});
