/** The kinds of signatures that other apps can request, by the numbers that they send. */
export enum WALLET_AUTHORIZE_SIGNATURE_TYPE {
  message,
  transfer,
  larkspireChainCertificateTransfer,
  json,
  ENTITY,
}

/** A request as other apps send it: they rely on these names. Amounts are in smallest units. */
export interface SignatureRequest {
  readonly type: number;
  readonly chainName: string;
  readonly senderAddress: string;
  /** The text to sign, for messages and JSON. */
  readonly message?: string;
  readonly receiveAddress?: string;
  readonly balance?: string;
  readonly assetType?: string;
  /** A token on an outside chain. */
  readonly contractInfo?: { readonly assetType?: string; readonly decimals?: number | string };
  readonly fee?: string;
  readonly certificate?: string;
  readonly remark?: Record<string, string>;

  // For exchanges, gifts and entities: the code of the transaction type, and the input for the chain core
  readonly transactionType?: string;
  readonly details?: readonly EntityDetail[];
  readonly assetInfo?: OutsideRecord;
  readonly beExchangeInfo?: OutsideRecord;
  readonly toExchangeInfo?: OutsideRecord;
  readonly toExchangeInfoList?: readonly OutsideRecord[];
  readonly transactionSignature?: string;
  readonly giftInfo?: OutsideRecord;
}

export type OutsideRecord = Readonly<Record<string, unknown>>;

export interface EntityDetail {
  readonly remark?: Record<string, string>;
  readonly assetInfo?: OutsideRecord;
  readonly entityId?: string;
  readonly content?: string;
  readonly imgLink?: string;
}

/** Limits both the requests and their details, because each of them takes a while to prepare. */
const MOST_REQUESTS = 100;
/** In characters, with the pictures that the requests contain. */
const LONGEST_LIST = 2 ** 20;
/**
 * The longest list of requests in characters, not counting pictures. Longer texts in some writing systems could keep a
 * phone busy for minutes.
 */
const LONGEST_READING = 2 ** 16;

type Check = (value: unknown) => boolean;
const isText: Check = (value) => typeof value === 'string';
const isUnits: Check = (value) => /^\d{1,78}$/.test(value as string) && isText(value);
const isRecord: Check = (value) => typeof value === 'object' && value !== null && !Array.isArray(value);
const isRemark: Check = (value) => isRecord(value) && Object.values(value as object).every(isText);
const isList =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check);
const hasOnly =
  (checks: Readonly<Record<string, Check>>): Check =>
  (value) =>
    isRecord(value) &&
    Object.entries(checks).every(([name, check]) => {
      const member = (value as OutsideRecord)[name];
      return member === undefined || check(member);
    });

const isRequest = hasOnly({
  type: Number.isInteger,
  chainName: isText,
  senderAddress: isText,
  message: isText,
  receiveAddress: isText,
  balance: isUnits,
  assetType: isText,
  contractInfo: hasOnly({ assetType: isText, decimals: (value) => /^\d{1,3}$/.test(String(value)) }),
  fee: isUnits,
  certificate: isText,
  remark: isRemark,
  transactionType: isText,
  details: isList(
    hasOnly({ remark: isRemark, assetInfo: isRecord, entityId: isText, content: isText, imgLink: isText }),
  ),
  assetInfo: isRecord,
  beExchangeInfo: isRecord,
  toExchangeInfo: isRecord,
  toExchangeInfoList: isList(isRecord),
  transactionSignature: isText,
  giftInfo: isRecord,
});

/** Throws if the text is no list of signature requests, or if it is too long. */
export function readSignatureRequests(text: string): readonly SignatureRequest[] {
  if (text.length > LONGEST_LIST) throw new Error('The list of requests is too long.');
  const list = JSON.parse(text, (_, value: unknown) => value ?? undefined) as SignatureRequest[];
  const isWhole = ({ type, chainName, senderAddress }: SignatureRequest) =>
    [type, chainName, senderAddress].every((member) => member !== undefined);
  if (!isList(isRequest)(list) || !list.length || !list.every(isWhole))
    throw new Error('This is no list of signature requests.');
  if (Math.max(list.length, list.flatMap(({ details = [] }) => details).length) > MOST_REQUESTS)
    throw new Error(`No more than ${MOST_REQUESTS} things are signed at once.`);
  const reading = JSON.stringify(list, (name, value: unknown) => (name === 'imgLink' ? undefined : value));
  if (reading.length > LONGEST_READING) throw new Error('Nobody reads so much before signing it.');
  return list;
}
