import { randomBytes } from 'node:crypto';
import { keccak256, recoverAddress, toUtf8Bytes, verifyMessage } from 'ethers';
import { addressOf, detachedVerify } from '#chain-core/model/accounts/account-keys';
import { operatorsOutsideChains } from '#chains/vocabulary/chain-names';
import { fromEvm } from './chains/tron-transactions';
import type { Faucet } from './faucet';
import {
  filled,
  get,
  listOf,
  post,
  read,
  record,
  refusal,
  type RequestContext,
  type Reader,
  type Route,
} from './routes';
import type { Store } from './store';

const TOKEN_LIFETIME = 2 * 3_600_000;
const DAY = 86_400_000;

export interface Device {
  readonly id: string;
  readonly addresses: readonly string[];
}

/** New addresses that a device authorises together share an invite code. `superior` is the code that invited them. */
export interface Invite {
  readonly addresses: readonly string[];
  readonly superior?: string;
}

/** Finds the device that sent a request, and the invite codes of addresses. */
export class Devices {
  constructor(private readonly store: Store) {}

  /**
   * The device of a request's token, with the addresses that it signed with to get this token. Addresses for which it
   * signed later are missing. Throws without a valid token.
   */
  of({ token, now }: RequestContext): Device {
    const found = token && this.store.fact<{ device: Device; expires: number }>('token', token);
    if (!found || found.expires <= now) throw refusal('INVALID_AUTH');
    return found.device;
  }

  /** Throws unless the device signed for the address when it got the request's token. */
  demandAddress(context: RequestContext, address: string): Device {
    const device = this.of(context);
    if (!device.addresses.includes(address)) throw refusal('ADDRESS_NOT_AUTH');
    return device;
  }

  /** Throws unless one of the device's addresses has the invite code. */
  demandCode(context: RequestContext, code: string): void {
    if (!this.codesOf(this.of(context)).includes(code)) throw refusal('ADDRESS_NOT_AUTH');
  }

  codeOf(address: string): string | undefined {
    return this.store.fact<string>('code', address);
  }

  codesOf({ addresses }: Device): string[] {
    return [...new Set(addresses.map((address) => this.codeOf(address)!))];
  }

  addressCode({ addresses }: Device): Record<string, string | undefined> {
    return Object.fromEntries(addresses.map((address) => [address, this.codeOf(address)]));
  }

  inviteOf(code: string): Invite {
    const invite = this.store.fact<Invite>('invite', code);
    if (!invite) throw refusal('INVITE_CODE_ERROR');
    return invite;
  }
}

/** Routes for device tokens and invite codes. A device gets its token by signing with its addresses. */
export function deviceRoutes(store: Store, devices: Devices, faucet: Faucet): Route[] {
  const giveCode = (strangers: readonly string[]): void => {
    if (!strangers.length) return;
    let code: string;
    do code = randomBytes(4).toString('hex').toUpperCase();
    while (store.fact('invite', code));
    store.setFact('invite', code, { addresses: strangers } satisfies Invite);
    for (const address of strangers) store.setFact('code', address, code);
  };

  return [
    post('/payment/verify/token', { deviceId: filled, authInfos: listOf(record) }, async (args, { now }) => {
      const { deviceId, authInfos } = args;
      const addresses = authInfos.map((authorisation) => authorisedAddress(deviceId, authorisation));
      const device: Device = { id: deviceId, addresses: [...new Set(addresses)] };
      const token = randomBytes(32).toString('hex');
      const expires = now + TOKEN_LIFETIME;
      store.atomically(() => {
        store.setFact('device', deviceId, device);
        store.setFact('token', token, { device, expires });
        // Deletes expired tokens a day late, because switches can set back the operator's clock for single clients.
        store.run(
          "DELETE FROM fact WHERE topic = 'token' AND json_extract(value, '$.expires') < ?",
          Date.now() - DAY,
        );
        giveCode(device.addresses.filter((address) => !devices.codeOf(address)));
      });
      for (const address of device.addresses) await faucet.welcome(address);
      return { deviceId, authInfos, token, expiredTime: expires, addressCode: devices.addressCode(device) };
    }),

    get('/payment/invite/myCode', {}, (_, context) => ({
      addressCode: devices.addressCode(devices.of(context)),
    })),
    get('/payment/invite/getMyInviteCodeAddress', {}, (_, context) =>
      devices.codesOf(devices.of(context)).map((inviteCode) => ({
        inviteCode,
        addresses: devices.inviteOf(inviteCode).addresses,
      })),
    ),
    get('/payment/invite/getInviteCodeByDevice', { deviceId: filled }, ({ deviceId }) => {
      const device = store.fact<Device>('device', deviceId);
      return (device && devices.codesOf(device)[0]) ?? null;
    }),
    get(
      '/payment/invite/addressByCode',
      { inviteCode: filled },
      ({ inviteCode }) => devices.inviteOf(inviteCode).addresses,
    ),
    get('/payment/invite/check', { inviteCode: filled }, ({ inviteCode }, context) => {
      devices.of(context);
      devices.inviteOf(inviteCode);
      return true;
    }),
    get('/payment/invite/superiorCode', { inviteCode: filled }, ({ inviteCode }, context) => {
      devices.demandCode(context, inviteCode);
      const { superior } = devices.inviteOf(inviteCode);
      return { superiorInfo: { inviteCode: superior ?? '' } };
    }),
    post(
      '/payment/invite/addSuperiorCode',
      { myCode: filled, superiorCode: filled },
      ({ myCode, superiorCode }, context) => {
        const own = devices.codesOf(devices.of(context));
        if (!own.includes(myCode)) throw refusal('ADDRESS_NOT_AUTH');
        if (own.includes(superiorCode)) throw refusal('CAN_NOT_INVITE_YOURSELF');
        const invite = devices.inviteOf(myCode);
        if (invite.superior) throw refusal('INVITE_CODE_ALREADY_BINDED');
        // Refuses a circle of inviters, in which people would earn by their own orders.
        for (let code: string | undefined = superiorCode; code; code = devices.inviteOf(code).superior) {
          if (code === myCode) throw refusal('CAN_NOT_INVITE_YOURSELF');
        }
        store.setFact('invite', myCode, { ...invite, superior: superiorCode } satisfies Invite);
        return { data: { superiorCode } };
      },
    ),
  ];
}

/** Letters, digits and "_" only: other characters could change the meaning of the signed text. */
const word: Reader<string> = (value) => (/^\w+$/.test(String(value)) ? String(value) : undefined);
const publicKeyText: Reader<string> = (value) =>
  /^([\da-f]{64,130})?$/.test(String(value)) ? String(value) : undefined;

/** Returns the address of an authorisation. Throws unless the address's key has signed for this device. */
function authorisedAddress(deviceId: string, authorisation: Readonly<Record<string, unknown>>): string {
  const shape = { chainId: filled, address: word, signature: filled, 'publicKey?': publicKeyText };
  const { chainId, address, signature, publicKey } = read(authorisation, shape);
  const outside = operatorsOutsideChains.find(({ operatorTag }) => operatorTag === chainId);
  const family = chainId === 'LSK' ? 'internal' : outside?.family;
  const signer = family && signers.get(family);
  if (!signer) throw refusal('AUTH_INFO_EXCEPTION_UNKNOW_CHAIN');
  const message = `${deviceId}:${chainId}-${address}${publicKey ? `-${publicKey}` : ''}`;
  try {
    if (signer(message, signature, publicKey, address[0]) === address) return address;
  } catch {
    // A signature that cannot be read counts as a wrong one.
  }
  throw refusal('AUTH_INFO_EXCEPTION_INVALID_SIGN');
}

type Signer = (
  message: string,
  signature: string,
  publicKey: string | undefined,
  prefix: string,
) => string | undefined;

/** Functions that return the address that signed a text, by the family of its chain. */
const signers: ReadonlyMap<string, Signer> = new Map<string, Signer>([
  [
    'internal',
    (message, signature, publicKey = '', prefix) => {
      const [text, signed, key] = [
        Buffer.from(message),
        Buffer.from(signature, 'hex'),
        Buffer.from(publicKey, 'hex'),
      ];
      return detachedVerify(text, signed, key) ? addressOf(key, prefix) : undefined;
    },
  ],
  ['evm', verifyMessage],
  [
    'tron',
    (message, signature) => {
      // The signature covers the characters of the text's hex form, not the text itself.
      const hex = `0x${Buffer.from(message).toString('hex')}`;
      const digest = keccak256(toUtf8Bytes(`\x19TRON Signed Message:\n${hex.length}${hex}`));
      return fromEvm(recoverAddress(digest, signature));
    },
  ],
]);
