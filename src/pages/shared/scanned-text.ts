import { CHAIN_NAME } from '#chains/vocabulary/chain-names';

/** The kinds of JSON records in QR codes. */
export const QRCODE_PROTOCAL_TYPE = { ADDRESS: 'address', INVITE_CODE: 'inviteCode' } as const;

/** A scanned address to pay to. Most codes contain only the address. */
export interface ScannedAddress {
  readonly address: string;
  /** A decimal text, as users type it. */
  readonly amount?: string;
  readonly assetType?: string;
  /** The only chain on which this address is meant to be paid. */
  readonly chainName?: string;
}

/** The JSON record in QR codes, which the app makes for invite codes only. Existing codes spell the key "protocal". */
export type QrCodePayload =
  | ({ readonly protocal: typeof QRCODE_PROTOCAL_TYPE.ADDRESS } & ScannedAddress)
  | { readonly protocal: typeof QRCODE_PROTOCAL_TYPE.INVITE_CODE; readonly inviteCode: string };

/** The text of an invite code's QR code. Existing codes have the members in this order. */
export function inviteCodeText(inviteCode: string): string {
  const payload: QrCodePayload = { protocal: QRCODE_PROTOCAL_TYPE.INVITE_CODE, inviteCode };
  return JSON.stringify(payload);
}

/** A code's content as the scanner returns it: parsed if it is JSON, otherwise the text. */
export function parseScannedText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** The scanned address, unchecked: any plain text counts as one. Undefined if the code contains other JSON. */
export function readScannedAddress(scanned: unknown): ScannedAddress | undefined {
  if (typeof scanned === 'string') return readPlainText(scanned.trim());
  const { address, amount, assetType, chainName } = textsOf(scanned, QRCODE_PROTOCAL_TYPE.ADDRESS);
  return address === undefined ? undefined : { address, amount, assetType, chainName };
}

/**
 * Reads an address, also in the form of other wallets: "ethereum:0x…@1". If such a text names another network or a
 * token, it stays whole, so that no form accepts it as an address.
 */
function readPlainText(text: string): ScannedAddress {
  const [, scheme, address] = /^(ethereum|tron):(\w+)(?:@1)?$/.exec(text) ?? [];
  if (!address) return { address: text };
  return { address, chainName: scheme === 'tron' ? CHAIN_NAME.Tron : CHAIN_NAME.Ethereum };
}

/** Returns only what looks like an invite code, because the app shows it within its own sentences. */
export function readScannedInviteCode(scanned: unknown): string | undefined {
  const { inviteCode } = textsOf(scanned, QRCODE_PROTOCAL_TYPE.INVITE_CODE);
  return inviteCode && /^[\w-]{1,32}$/.test(inviteCode) ? inviteCode : undefined;
}

/** The texts of a record of this kind. Anyone can print a code: values of other types count as missing. */
function textsOf(scanned: unknown, protocal: QrCodePayload['protocal']): Partial<Record<string, string>> {
  const record = (scanned ?? {}) as Record<string, unknown>;
  if (record['protocal'] !== protocal) return {};
  return Object.fromEntries(
    Object.entries(record).filter(
      (entry): entry is [string, string] => !!entry[1] && typeof entry[1] === 'string',
    ),
  );
}
