import type { ExceptionDetail } from '#toolkit/exceptions';
import { Injectable } from '#toolkit/module-store';
import type { ChainConfig } from '../config/chain-config';
import type { ErrorKey } from '../errors/error-codes';
import { isAddress } from './account-keys';
import { ipHelper } from './ip-addresses';

type Check = (value: unknown) => boolean;
type Fields = Readonly<Record<string, unknown>>;
/** The reason for a refusal: an error key, and the values for its message. */
export type Fault = readonly [key: ErrorKey, detail: ExceptionDetail];

/**
 * Checks whether fields are well-formed. Every check accepts any value and returns true or false (`isValidRange` and
 * `isValidLocationNameRecord` as a promise); callers throw their own coded errors.
 */
@Injectable('baseHelper', { dependencies: ['config'] })
export class BaseHelper {
  /** Despite its name, one more than the largest unsigned 32-bit number. */
  readonly MAX_UINT_32_INTEGER = 2 ** 32;
  readonly MAX_INT_32_INTEGER = 2 ** 31 - 1;
  readonly MIN_INT_32_INTEGER = -(2 ** 31);

  constructor(private readonly config: Pick<ChainConfig, 'chainName' | 'initials'>) {}

  // Kinds of values

  /** The value's type tag: "[object Object]" for a plain record. */
  readonly getVariableType = (value: unknown): string => Object.prototype.toString.call(value);
  readonly isString = (value: unknown): value is string => typeof value === 'string';
  readonly isArray = (value: unknown): value is unknown[] => Array.isArray(value);
  readonly isObject = (value: unknown): value is Fields => this.getVariableType(value) === '[object Object]';
  readonly isEmptyObject: Check = (value) => this.isObject(value) && Object.keys(value).length === 0;

  // Numbers

  readonly isValidNumber = (value: unknown): value is number => Number.isFinite(value);
  readonly isNaturalNumber = (value: unknown): value is number =>
    Number.isSafeInteger(value) && (value as number) >= 0;
  readonly isPositiveInteger: Check = (value) => this.isNaturalNumber(value) && value > 0;
  readonly isUint32: Check = (value) => this.isNaturalNumber(value) && value < this.MAX_UINT_32_INTEGER;
  readonly isPositiveFloatNotContainZero: Check = (value) => this.isValidNumber(value) && value > 0;

  // Amounts: decimal texts of whole numbers, because they can be too large for a number. They have at most 100 digits:
  // nodes store amounts and compute with them, and strangers choose them.

  readonly isStringNumber = matches(WHOLE);
  readonly isPositiveStringNumber = matches(/^(?=.{1,100}$)0*[1-9][0-9]*$/);
  readonly isValidStringNumber = this.isStringNumber;
  readonly isValidAssetNumber = this.isStringNumber;
  readonly isValidAssetPrealnum = this.isStringNumber;
  readonly isValidAccountEquity = this.isStringNumber;
  readonly isValidBlockParticipation = this.isStringNumber;
  readonly isValidEquityRate = this.isStringNumber;
  readonly isFiniteBigInt: Check = (value) => (toWhole(value) ?? -1n) >= 0n;
  /** The next two check fractions {numerator, denominator} of whole numbers or their texts. */
  readonly isPositiveBigFloatContainZero: Check = (value) => isFractionFrom(0n, value);
  readonly isPositiveBigFloatNotContainZero: Check = (value) => isFractionFrom(1n, value);
  readonly isValidRate = hasAll({
    prevWeight: this.isPositiveStringNumber,
    nextWeight: this.isPositiveStringNumber,
  });
  readonly isValidAssetExchangeWeightRatio = hasAll({
    toExchangeAssetWeight: this.isPositiveStringNumber,
    beExchangeAssetWeight: this.isPositiveStringNumber,
  });

  // Characters

  readonly isUpperCaseLetter = matches(/^[A-Z]+$/);
  readonly isUpperCaseLetterOrNumber = matches(/^[A-Z0-9]+$/);
  readonly isLowerCaseLetter = matches(/^[a-z]+$/);
  readonly isLowerCaseLetterOrNumber = matches(/^[a-z0-9]+$/);
  readonly isLowerCaseLetterOrNumberOrUnderline = matches(/^[a-z0-9_]+$/);
  readonly isStartWithOrEndWithPoint = matches(/^\.|\.$/);

  // Keys, signatures and hashes in hex

  readonly isValidPublicKey = matches(/^[0-9a-f]{64}$/i);
  readonly isValidSecondPublicKey = this.isValidPublicKey;
  readonly isValidSecretKey = matches(/^[0-9a-f]{128}$/i);
  /** Lower case only. Signatures identify transactions: one in upper case could be applied as a second transaction. */
  readonly isValidSignature = matches(/^[0-9a-f]{128}$/);
  readonly isValidTransactionSignature = this.isValidSignature;
  readonly isValidBlockSignature = this.isValidSignature;
  readonly isValidChainOnChainHash = matches(/^[0-9a-f]{64}$/i);
  readonly isValidAccountSignature = hasAll({
    publicKey: this.isValidPublicKey,
    signature: this.isValidSignature,
    secondPublicKey: orNone(this.isValidPublicKey),
    signSignature: orNone(this.isValidSignature),
  });
  readonly isValidCipherPublicKeys: Check = (value) =>
    this.isArray(value) && value.every((publicKey) => this.isValidPublicKey(publicKey));

  // Names and ids

  readonly isValidChainName = matches(/^[a-z0-9]{1,128}$/);
  /** Doesn't check the parity: some public chains have a magic whose last character isn't its parity character. */
  readonly isValidChainMagic = matches(/^[A-Z0-9]{5}$/);
  /** Not stricter than the check at registration: otherwise, some registered ids could never be used. */
  readonly isValidDAppId = matches(/^[A-Z0-9]{8}$/);
  readonly isValidAssetType = matches(/^[A-Z]{3,10}$/);
  /** Main asset, chain name and type code: "CLQ-CALTRIS-AST-01". */
  readonly isValidTransactionType = matches(/^[A-Z]{3,10}-[A-Z0-9]{1,128}-[A-Z]{3}-[0-9]{2}$/);
  readonly isValidEntityFactoryId = matches(/^[a-z0-9]{3,15}$/);
  /** Only `ISSUE_ENTITY_MULTI` can issue entities whose ids begin with "m_". */
  readonly isValidEntityId = matches(/^(m_)?[a-z0-9]{3,15}_[a-z0-9]{3,30}$/);
  /** Hosts may put the height of the issue in front: "120:diploma". */
  readonly isValidCertificateId = matches(/^[A-Za-z0-9_:-]{1,128}$/);
  readonly isValidStakeId = matches(/^[A-Za-z0-9_-]{1,128}$/);
  /** The first and the last index of each range: [0, 9, 20, 20]. */
  readonly isValidTindexRanges: Check = (value) =>
    this.isArray(value) &&
    value.length > 0 &&
    value.length % 2 === 0 &&
    value.every(
      (index, at) => this.isUint32(index) && (at % 2 === 0 || (index as number) >= (value[at - 1] as number)),
    );
  /** A variable in the formulas of the macro's inputs. */
  readonly isValidMacroInputName = matches(/^[A-Za-z_][A-Za-z0-9_]{0,127}$/);

  isValidLocationName(name: unknown, chainName = this.config.chainName): boolean {
    return this.isString(name) && !this.findNameFault(name, chainName);
  }

  /**
   * Returns the first rule that a location name breaks. Points separate its labels: the last one is the chain's name,
   * the one before it consists of lower-case letters. Those in front can also have digits, and underscores if they have
   * more than two characters.
   */
  findNameFault(name: string, chainName = this.config.chainName): Fault | undefined {
    const whole = { prop: `name ${name}` };
    if (name.length > 512) return ['OVER_LENGTH', { ...whole, limit: 512 }];
    if (this.isStartWithOrEndWithPoint(name)) {
      return ['SHOULD_NOT_START_WITH_OR_END_WITH', { ...whole, field: '.' }];
    }
    const labels = name.split('.');
    const root = labels.length - 1;
    if (root === 0) return ['PROP_IS_INVALID', whole];
    for (const [at, label] of labels.entries()) {
      const prop = `name ${label}`;
      if (label.length > 128) return ['OVER_LENGTH', { prop, limit: 128 }];
      if (at < root && !this.isLabel(label, at === root - 1)) return ['PROP_IS_INVALID', { prop }];
    }
    if (labels[root] === chainName) return undefined;
    const found = { to_compare_prop: 'root location name', to_target: `name ${labels[root]}` };
    return ['SHOULD_BE', { ...found, be_compare_prop: chainName }];
  }

  private isLabel(label: string, isWord: boolean): boolean {
    if (isWord) return this.isLowerCaseLetter(label);
    return label.length <= 2
      ? this.isLowerCaseLetterOrNumber(label)
      : this.isLowerCaseLetterOrNumberOrUnderline(label);
  }

  // Values of location names

  readonly isIp = ipHelper.isIp;
  readonly isIpV4 = ipHelper.isIpV4;
  readonly isIpV6 = ipHelper.isIpV6;
  readonly isLongitude = isDegrees(180);
  readonly isLatitude = isDegrees(90);
  readonly isDNS = matches(new RegExp(`^(?=.{1,253}$)${DOMAIN}$`));
  readonly isURL = matches(
    new RegExp(`^https?://(?:${DOMAIN}|${ipHelper.v4})(?::[0-9]{1,5})?(?:[/?#]\\S*)?$`),
  );
  readonly isEmail = matches(new RegExp(`^[A-Za-z0-9.!#$%&'*+/=?^_{|}~\`-]{1,64}@${DOMAIN}$`));

  async isValidLocationNameRecord(record: unknown): Promise<boolean> {
    return this.isObject(record) && !this.findRecordFault(record);
  }

  /** Returns what is wrong with a record of a location name, if anything. */
  findRecordFault(record: {
    readonly recordType?: unknown;
    readonly recordValue?: unknown;
  }): Fault | undefined {
    const { recordType, recordValue: value } = record;
    const detail = { prop: 'recordValue', value };
    if (!this.isString(value)) return ['NOT_A_STRING', detail];
    const rules = this.isNaturalNumber(recordType) ? this.recordRules[recordType] : undefined;
    if (!rules) return ['NOT_EXIST', { prop: 'recordType' }];
    const broken = rules.find(([check]) => !check(value));
    return broken && [broken[1], detail];
  }

  /** The index is the record type. */
  private readonly recordRules: readonly (readonly (readonly [Check, ErrorKey])[])[] = [
    [],
    [[this.isIpV4, 'NOT_A_IPV4']],
    [[this.isIpV6, 'NOT_A_IPV6']],
    [
      [matches(/^[^,]*,[^,]*$/), 'NOT_A_LONGITUDE_LATITUDE'],
      [(value) => this.isLongitude(String(value).split(',')[0]), 'NOT_A_LONGITUDE'],
      [(value) => this.isLatitude(String(value).split(',')[1]), 'NOT_A_LATITUDE'],
    ],
    [[(value) => isAddress(value, this.config.initials), 'NOT_A_ADDRESS']],
    [[(value) => this.isValidLocationName(value), 'NOT_A_LOCATION_NAME']],
    [[this.isDNS, 'NOT_A_DNS']],
    [[this.isURL, 'NOT_A_URL']],
    [[this.isEmail, 'NOT_A_EMAIL']],
  ];

  // Transaction ranges

  async isValidRange(rangeType: unknown, range: unknown): Promise<boolean> {
    if (!this.isArray(range)) return false;
    if (rangeType === 0) return range.length === 0;
    const check = this.rangeChecks.get(rangeType);
    return check !== undefined && range.length > 0 && range.every((element) => check(element));
  }

  private readonly rangeChecks = new Map<unknown, Check>([
    [1, (value) => isAddress(value, this.config.initials)],
    [2, this.isValidDAppId],
    [4, (value) => this.isValidLocationName(value)],
  ]);

  // Rewards

  /** The two fractions {numerator, denominator} must have the same denominator and add up to 1. */
  isValidChainRewardPercent(rewardPercent: unknown): boolean {
    if (!this.isObject(rewardPercent)) return false;
    const { votePercent: vote, forgePercent: forge } = rewardPercent;
    return (
      this.isObject(vote) &&
      this.isObject(forge) &&
      this.isPositiveFloatNotContainZero(vote['denominator']) &&
      vote['denominator'] === forge['denominator'] &&
      this.isValidNumber(vote['numerator']) &&
      this.isValidNumber(forge['numerator']) &&
      vote['numerator'] + forge['numerator'] === vote['denominator']
    );
  }

  isValidChainRewardMilestones(milestones: unknown): boolean {
    if (!this.isObject(milestones)) return false;
    const { heights, rewards } = milestones;
    return (
      this.isArray(heights) &&
      this.isArray(rewards) &&
      heights.length >= 1 &&
      rewards.length === heights.length + 1 &&
      rewards.at(-1) === '0' &&
      heights.every(
        (height, at) => this.isValidNumber(height) && (at === 0 || height > (heights[at - 1] as number)),
      ) &&
      rewards.every((reward) => this.isValidAssetNumber(reward))
    );
  }
}

const WHOLE = /^[0-9]{1,100}$/;
const DOMAIN = '(?:[A-Za-z0-9](?:[A-Za-z0-9-]{0,61}[A-Za-z0-9])?\\.)+[A-Za-z][A-Za-z0-9-]{0,61}[A-Za-z0-9]';

function matches(pattern: RegExp): Check {
  return (value) => typeof value === 'string' && pattern.test(value);
}

function isDegrees(most: number): Check {
  const isDecimal = matches(/^-?[0-9]{1,3}(\.[0-9]+)?$/);
  return (value) => isDecimal(value) && Math.abs(Number(value)) <= most;
}

function hasAll(checks: Readonly<Record<string, Check>>): Check {
  return (value) =>
    typeof value === 'object' &&
    value !== null &&
    Object.entries(checks).every(([name, check]) => check((value as Fields)[name]));
}

function orNone(check: Check): Check {
  return (value) => value === undefined || value === null || value === '' || check(value);
}

function isFractionFrom(least: bigint, value: unknown): boolean {
  const { numerator, denominator } = (value ?? {}) as Fields;
  return (toWhole(numerator) ?? -1n) >= least && (toWhole(denominator) ?? 0n) > 0n;
}

function toWhole(value: unknown): bigint | undefined {
  if (typeof value === 'bigint') return value;
  if (Number.isSafeInteger(value)) return BigInt(value as number);
  return typeof value === 'string' && WHOLE.test(value) ? BigInt(value) : undefined;
}
