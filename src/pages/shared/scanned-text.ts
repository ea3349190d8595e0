import { CHAIN_NAME } from '#chains/vocabulary/chain-names';

/** What the app's own codes are about. */
export const QRCODE_PROTOCAL_TYPE = { ADDRESS: 'address', INVITE_CODE: 'inviteCode' } as const;

/** Where to pay; a plain text names the address alone. */
export interface ScannedAddress {
  readonly address: string;
  /** A decimal text, as one types it. */
  readonly amount?: string;
  readonly assetType?: string;
  /** The address is meant on this chain alone. */
  readonly chainName?: string;
}

/** The record that the app's codes hold as JSON. The key is spelled so in every code that exists. */
export type QrCodePayload =
  | ({ readonly protocal: typeof QRCODE_PROTOCAL_TYPE.ADDRESS } & ScannedAddress)
  | { readonly protocal: typeof QRCODE_PROTOCAL_TYPE.INVITE_CODE; readonly inviteCode: string };

/** The text of an invite code's QR code. Its members stand in this order in every code that exists. */
export function inviteCodeText(inviteCode: string): string {
  const payload: QrCodePayload = { protocal: QRCODE_PROTOCAL_TYPE.INVITE_CODE, inviteCode };
  return JSON.stringify(payload);
}

/** A code's content as the scanner answers it: parsed where it is JSON, else the text. */
export function parseScannedText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** The address that was scanned; nothing when the code was about something else. */
export function readScannedAddress(scanned: unknown): ScannedAddress | undefined {
  if (typeof scanned === 'string') return readPlainText(scanned.trim());
  const { address, amount, assetType, chainName } = textsOf(scanned, QRCODE_PROTOCAL_TYPE.ADDRESS);
  return address === undefined ? undefined : { address, amount, assetType, chainName };
}

/** An address, also as other wallets write it: "ethereum:0x…@1". Whatever else follows asks for another payment. */
function readPlainText(text: string): ScannedAddress {
  const [, scheme, address] = /^(ethereum|tron):(\w+)(?:@1)?$/.exec(text) ?? [];
  if (!address) return { address: text };
  return { address, chainName: scheme === 'tron' ? CHAIN_NAME.Tron : CHAIN_NAME.Ethereum };
}

/** Only what can be one: it is shown in the app's own sentences. */
export function readScannedInviteCode(scanned: unknown): string | undefined {
  const { inviteCode } = textsOf(scanned, QRCODE_PROTOCAL_TYPE.INVITE_CODE);
  return inviteCode && /^[\w-]{1,32}$/.test(inviteCode) ? inviteCode : undefined;
}

/** The texts of a record of that kind. Anyone can print a code: members of another type count as missing. */
function textsOf(scanned: unknown, protocal: QrCodePayload['protocal']): Partial<Record<string, string>> {
  const record = (scanned ?? {}) as Record<string, unknown>;
  if (record['protocal'] !== protocal) return {};
  return Object.fromEntries(
    Object.entries(record).filter(
      (entry): entry is [string, string] => !!entry[1] && typeof entry[1] === 'string',
    ),
  );
}
