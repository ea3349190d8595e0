import { operatorsOutsideChains } from './chain-names';

/** How the operator calls the chains in the authorisations that a device signs; internal chains share one name. */
export const CHAIN_ID = {
  LARKSPIRE_CHAIN: 'LSK',
  ETHEREUM_CHAIN: 'ETH',
  BINANCE_CHAIN: 'BSC',
  TRON_CHAIN: 'TRON',
} as const;
/** The wallet also makes authorisations for Bitcoin, which have no signature. The operator does not accept them yet. */
export const AUTH_CHAIN_ID = { ...CHAIN_ID, BITCOIN_CHAIN: 'BITCOIN' } as const;

export interface AuthorisedAddress {
  readonly chainId: string;
  readonly address: string;
  readonly publicKey?: string;
}

/** The text that authorises an address for a device; the operator makes the same one to check the signature. */
export function PaymentAuthInfoEncoder(deviceId: string, authorised: AuthorisedAddress): string {
  const { chainId, address, publicKey } = authorised;
  return `${deviceId}:${chainId}-${address}${publicKey ? `-${publicKey}` : ''}`;
}

const outsideIds = operatorsOutsideChains.map(({ operatorTag }) => operatorTag).join('|');

/**
 * Finds a chain's id followed by an address, anywhere in a text. Other apps use the same ids in order numbers and
 * logins: "ETH-" with a plain number authorises nothing.
 */
const AUTHORISATION = new RegExp(
  String.raw`(${outsideIds})-((0x|41)?[\da-fA-F]{40}|T\w{33})\b|(LSK|BITCOIN)-\w{26}`,
);

/** Whether a signature of the text could authorise an address, on whatever device. */
export function isAuthorisationText(text: string): boolean {
  return AUTHORISATION.test(text);
}
