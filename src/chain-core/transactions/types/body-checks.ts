/*
 * Provides the checks that transaction types share, each of which refuses bad input through
 * `ensure` with an error code and the details for its message. Small field checks build on
 * `checkField`, which tests presence and then form, and the checks of items and whole bodies build
 * on those. What counts as local, and which rules the generation relaxes, comes from
 * `configHelper`. The format tests come from `baseHelper`. Apart from `verifyCommonFields`, which
 * has to be awaited, the checks run synchronously and the first failure ends them.
 */
import { addressOf, isAddress } from '#chain-core/model/accounts/account-keys';
import type { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { Source } from './apply-events';
import { holdingKinds, isZero, type HoldingKind, type Item, type Tax } from './holdings';
import type { Frame, TransactionBody } from './type-rules';

/** Refuses 0, even if it is written as "00". */
export function checkNotZero(amount: string, prop: string, target: string): void {
  ensure(!isZero(amount), 'PROP_SHOULD_GT_FIELD', { prop, field: '0', target });
}

/** @param text must be a string. Check this first, because a record can contain anything. */
export function checkLength(text: string, min: number, max: number, name: string, target: string): void {
  // Both ends count as inside: with 3 and 5, "ABC" and "ABCDE" pass and "AB" is refused.
  const isInRange = text.length >= min && text.length <= max;
  ensure(isInRange, 'NOT_IN_EXPECTED_RANGE', { prop: `${name} ${text}`, min, max, target });
}

/**
 * Takes `unknown` because a field may hold a value of any type, so a test has to cope with more
 * than strings.
 */
type Test = (value: unknown) => boolean;

/** The checks that types share. `name` is the field's name in error messages, `target` the record that contains it. */
export class BodyChecks {
  constructor(
    readonly configHelper: ChainConfig,
    readonly baseHelper: BaseHelper,
  ) {}

  /**
   * Reads `configHelper`, so the constructor's parameter properties must be assigned before this
   * initialiser runs.
   */
  readonly generation = this.configHelper.generation.name;
  /**
   * An arrow function keeps its `this` when it is passed on as a bare test, as in
   * `checkField(value, this.isAddress, ...)`.
   */
  readonly isAddress = (value: unknown) => isAddress(value, this.configHelper.initials);

  // Fields

  /** Refuses a field that is missing or malformed. */
  checkField(value: unknown, isValid: Test, name: string, target: string, type?: string): void {
    // Any falsy value counts as missing, so 0 and an empty string are reported as required, not as
    // invalid. Fields for which 0 must reach the test go straight to `checkForm`.
    ensure(value, 'PROP_IS_REQUIRE', { prop: name, target });
    this.checkForm(value, isValid, name, target, type);
  }

  /**
   * Leaves a missing value to the test, which then decides whether `undefined` is acceptable. The
   * test is called without a receiver, so a method that needs its `this` must be wrapped in a
   * function first.
   */
  checkForm(value: unknown, isValid: Test, name: string, target: string, type?: string): void {
    ensure(isValid(value), 'PROP_IS_INVALID', { prop: `${name} ${value}`, type, target });
  }

  checkRecords(entries: unknown, prop: string, target: string): void {
    const { isArray, isObject } = this.baseHelper;
    // `isArray` has to come first, because `every` exists only on arrays. An empty array passes,
    // so a caller that needs at least one entry must check the length itself.
    ensure(isArray(entries) && entries.every(isObject), 'PROP_IS_INVALID', { prop, target });
  }

  checkChainName(value: unknown, name: string, target: string): void {
    this.checkField(value, this.baseHelper.isValidChainName, name, target, 'chain name');
  }

  checkChainMagic(value: unknown, name: string, target: string): void {
    this.checkField(value, this.baseHelper.isValidChainMagic, name, target, 'chain magic');
  }

  checkAsset(value: unknown, name: string, target: string): void {
    this.checkField(value, this.baseHelper.isValidAssetType, name, target);
  }

  /** Only checks assets of this chain. */
  checkLocalAsset(
    { sourceChainName, sourceChainMagic, assetType }: Source & { readonly assetType: string },
    target: string,
  ): void {
    // For an asset of another chain nothing below runs, and its name and type stay unchecked. A
    // caller that wants them checked has to do so itself.
    if (sourceChainMagic !== this.configHelper.magic) return;
    this.checkChainName(sourceChainName, 'sourceChainName', target);
    this.checkAsset(assetType, 'assetType', target);
  }

  /** Refuses a record about another chain. */
  checkLocalSource({ sourceChainName: name, sourceChainMagic: magic }: Source, target: string): void {
    // The format is tested before the comparison, so a malformed name is reported as invalid and
    // not as a mismatch. On a chain named "caltris", "ravelin" passes this line and is refused by
    // the next check.
    this.checkChainName(name, 'sourceChainName', target);
    ensure(name === this.configHelper.chainName, 'SHOULD_BE', {
      to_compare_prop: `sourceChainName ${name}`,
      to_target: 'body',
      be_compare_prop: 'local chain name',
    });
    this.checkChainMagic(magic, 'sourceChainMagic', target);
    this.checkLocalMagic(magic, 'sourceChainMagic');
  }

  /**
   * Like `checkLocalSource`, but doesn't check the format.
   * @param isShown whether error messages contain the values.
   */
  checkOwnSource(source: Source, isShown = false): void {
    const { chainName, magic } = this.configHelper;
    const checks = [
      ['sourceChainName', chainName, 'local chain name'],
      ['sourceChainMagic', magic, 'local chain magic'],
    ] as const;
    // The name is compared before the magic, so if both differ, the error is about the name. A
    // missing value is refused too, since it doesn't equal the chain's own.
    for (const [name, own, label] of checks) {
      ensure(source[name] === own, 'SHOULD_BE', {
        to_compare_prop: isShown ? `${name} ${source[name]}` : name,
        to_target: 'body',
        be_compare_prop: label,
      });
    }
  }

  /**
   * The string "0" is truthy and so passes the presence test in `checkField`. That is why zero
   * needs a check of its own, which runs only once the form is known to be right.
   */
  checkAssetAmount(value: string, name: string, target: string): void {
    this.checkField(value, this.baseHelper.isValidAssetNumber, name, target, 'asset number');
    checkNotZero(value, `${name} ${value}`, target);
  }

  /** Checks the cipher keys of a gift or offer. If there are any, only the owner of one of them can answer it. */
  checkCipherPublicKeys(
    keys: readonly string[],
    target: string,
    malformed = { prop: 'cipherPublicKeys', target },
  ): void {
    // A set drops repeats, so two equal keys give a size of 1 against a length of 2. A value that
    // isn't an array counts as free of repeats and is left to the validator below.
    const repeats = this.baseHelper.isArray(keys) && new Set(keys).size < keys.length;
    const repeated = { prop: 'cipherPublicKeys', target };
    // Dunmore accepts repeated keys at this step. Elsewhere they are reported as duplicates before
    // the form of the keys is tested.
    ensure(!repeats || this.generation === 'dunmore', 'SHOULD_NOT_DUPLICATE', repeated);
    ensure(this.baseHelper.isValidCipherPublicKeys(keys), 'PROP_IS_INVALID', malformed);
  }

  // Items of any kind

  /** Refuses a kind of item that the generation can't move: Dunmore has no certificates. */
  checkParentAssetType(parent: PARENT_ASSET_TYPE, name: string, target: string): void {
    ensure(parent, 'PROP_IS_REQUIRE', { prop: name, target });
    // Ordinary assets have no holding kind to look up. For the others the lookup is made only for
    // its refusal, and its result is dropped.
    if (parent !== PARENT_ASSET_TYPE.ASSETS) this.holdingKind(parent, name, target);
  }

  holdingKind(parent: PARENT_ASSET_TYPE, name: string, target: string): HoldingKind {
    const isMissing = parent === PARENT_ASSET_TYPE.CERTIFICATE && !this.configHelper.generation.certificates;
    // `Object.hasOwn` keeps inherited names out: a `parent` of "constructor" would otherwise find
    // a function on the prototype and pass as a kind.
    const kind = !isMissing && Object.hasOwn(holdingKinds, parent) ? holdingKinds[parent] : undefined;
    ensure(kind, 'PROP_IS_INVALID', { prop: `${name} ${parent}`, target });
    return kind;
  }

  /** Only checks items of this chain. */
  checkLocalItem(
    item: Item,
    target: string,
    names = { chainName: 'sourceChainName', assetType: 'assetType' },
  ): void {
    // An item of another chain passes with even its kind unchecked. `TRANSFER_ANY` therefore calls
    // `checkParentAssetType` again when it is applied.
    if (item.sourceChainMagic !== this.configHelper.magic) return;
    this.checkChainName(item.sourceChainName, names.chainName, target);
    this.checkAssetType(item.parentAssetType, item.assetType, names.assetType, target);
  }

  /** Checks an asset type, or the id of a holding. */
  checkAssetType(parent: PARENT_ASSET_TYPE, value: string, name: string, target: string): void {
    if (parent === PARENT_ASSET_TYPE.ASSETS) return this.checkAsset(value, name, target);
    // The kind holds only the name of its validator. The arrow function below calls it on
    // `baseHelper`, so the method keeps its receiver.
    const { validator } = this.holdingKind(parent, 'parentAssetType', target);
    this.checkField(value, (id) => this.baseHelper[validator](id), name, target);
  }

  /** Refuses any amount but 1, because a holding is only handed over as a whole. */
  checkWhole(amount: string | undefined, name: string, target: string): void {
    // Compares text, not numbers, so "01" is refused as well, and so is a missing amount.
    ensure(amount === '1', 'SHOULD_BE', {
      to_compare_prop: `${name} ${amount}`,
      to_target: target,
      be_compare_prop: '1',
    });
  }

  /** Requires the tax of an entity. Refuses a tax on anything else, unless `isStrayTolerated`. */
  checkTaxOf(
    item: Pick<Item, 'parentAssetType' | 'taxInformation'>,
    target: string,
    isStrayTolerated = false,
  ): void {
    const { parentAssetType, taxInformation: tax } = item;
    // An entity takes this path whatever `isStrayTolerated` says: the tolerance covers a surplus
    // tax, not a missing one.
    if (parentAssetType === PARENT_ASSET_TYPE.ENTITY) return this.checkTaxInformation(tax, target);
    ensure(!tax || isStrayTolerated, 'SHOULD_NOT_EXIST', { prop: 'taxInformation', target });
  }

  /** Up to `lastLaxHeight`, some types accept a tax on any item, without effect. */
  toleratesStrayTax({ applyBlockHeight }: TransactionBody): boolean {
    // The limit is inclusive: with a `lastLaxHeight` of 100, a body with height 100 is tolerated
    // and one with 101 is not. The height is the body's own, so the answer doesn't change as the
    // chain grows.
    return applyBlockHeight <= this.configHelper.lastLaxHeight;
  }

  checkTaxInformation(tax: Tax | undefined, target: string): void {
    const name = 'taxInformation';
    const { isValidAssetPrealnum } = this.baseHelper;
    // Has to come before the field checks, which read properties of `tax`.
    ensure(tax, 'PROP_IS_REQUIRE', { prop: name, target });
    this.checkField(tax.taxCollector, this.isAddress, `${name}.taxCollector`, target);
    this.checkField(tax.taxAssetPrealnum, isValidAssetPrealnum, `${name}.taxAssetPrealnum`, target);
  }

  // Whole bodies

  async verifyCommonFields(body: TransactionBody): Promise<void> {
    const is = this.baseHelper;
    const target = 'body';
    type Name = keyof TransactionBody;
    // Tests the value even if it is missing, so 0 reaches the test instead of being reported as
    // required.
    const wellFormed = (name: Name, isValid: Test, type: string) =>
      this.checkForm(body[name], isValid, name, target, type);
    const required = (name: Name, isValid: Test, type: string) =>
      this.checkField(body[name], isValid, name, target, type);
    // Only `undefined` is excused. `null` or an empty string still has to pass the test.
    const optional = (name: Name, isValid: Test, type: string) =>
      body[name] === undefined || wellFormed(name, isValid, type);

    ensure(is.isPositiveInteger(body.version), 'PROP_IS_REQUIRE', { prop: 'version', target });
    ensure(body.type, 'PROP_IS_REQUIRE', { prop: 'type', target });
    ensure(is.isValidTransactionType(body.type), 'PROP_IS_INVALID', { prop: 'type', target });

    required('senderId', this.isAddress, 'account address');
    required('senderPublicKey', is.isValidPublicKey, 'account publicKey');
    // Derives the address from the public key and compares it with `senderId`, so a body can't
    // name one account and carry another's key. Both forms are checked before, so `addressOf` gets
    // a well-formed key.
    const address = addressOf(body.senderPublicKey, this.configHelper.initials);
    ensure(body.senderId === address, 'NOT_MATCH', {
      to_compare_prop: `senderId ${body.senderId}`,
      be_compare_prop: `publicKey => address ${address}`,
      to_target: 'senderPublicKey',
      be_target: 'body',
    });
    if (body.senderSecondPublicKey)
      wellFormed('senderSecondPublicKey', is.isValidPublicKey, 'account publicKey');
    // Says nothing about whether the type needs a recipient: `verifyFrame` decides that.
    optional('recipientId', this.isAddress, 'account address');

    const { rangeType, range } = body;
    const repeats = is.isArray(range) && new Set(range).size < range.length;
    ensure(!repeats || this.generation === 'dunmore', 'SHOULD_NOT_DUPLICATE', { prop: 'range', target });
    // The only step that waits. A refusal reaches the caller as a rejected promise, so a call that
    // isn't awaited would go on as if the body had passed.
    const isValidRange = await is.isValidRange(rangeType, range);
    ensure(isValidRange, 'PROP_IS_INVALID', { prop: `range ${rangeType}`, target });

    wellFormed('timestamp', is.isNaturalNumber, 'natural number');
    wellFormed('applyBlockHeight', is.isPositiveInteger, 'positive integer');
    wellFormed('effectiveBlockHeight', is.isPositiveInteger, 'positive integer');
    const { applyBlockHeight: first, effectiveBlockHeight: last } = body;
    // The last height may be at most this far after the first, both ends included: from height 10
    // with a difference of 5, the heights 10 to 15 pass and 16 is refused. The integer checks
    // above matter here, because adding to the string "10" would give "105".
    const limit = first + this.configHelper.maxApplyAndConfirmedBlockHeightDiff;
    const heights = { prop: `effectiveBlockHeight ${last}`, target };
    ensure(last >= first, 'PROP_SHOULD_GTE_FIELD', { ...heights, field: first });
    ensure(last <= limit, 'PROP_SHOULD_LTE_FIELD', { ...heights, field: limit });

    required('fee', is.isValidAssetNumber, 'asset number');
    required('fromMagic', is.isValidChainMagic, 'chain magic');
    required('toMagic', is.isValidChainMagic, 'chain magic');
    optional('sourceIP', is.isIp, 'ip');
    optional('dappid', is.isValidDAppId, 'dappid');
    optional('lns', (name) => is.isValidLocationName(name), 'location name');

    ensure(body.remark, 'PROP_IS_REQUIRE', { prop: 'remark', target });
    // An empty remark object passes, since `every` holds for no values. `isObject` is needed
    // because `Object.values` splits the string "ab" into "a" and "b", which would pass as a map
    // of texts.
    const isTextMap = is.isObject(body.remark) && Object.values(body.remark).every(is.isString);
    ensure(isTextMap, 'PROP_IS_INVALID', { prop: 'remark', target });
  }

  verifyFrame(body: TransactionBody, { recipient, range, namesDApp, otherMagic, labels }: Frame): void {
    // The frame then sets no rule here, and `verifyStorageKey` stands aside in the same case.
    if (recipient === 'up to the host') return;
    const target = 'body';
    const { recipientId } = body;
    ensure(range === 'any' || body.rangeType === 0, 'SHOULD_BE', {
      to_compare_prop: `rangeType ${body.rangeType}`,
      to_target: 'body',
      be_compare_prop: 'RANGE_TYPE.EMPTY',
    });
    if (recipient === 'none') ensure(!recipientId, 'SHOULD_NOT_EXIST', { prop: 'recipientId', target });
    else ensure(recipientId, 'PROP_IS_REQUIRE', { prop: 'recipientId', target });
    if (recipient === 'other than the sender') this.checkOtherRecipient(body);
    // At most one of the two magics is expected to be foreign. If `otherMagic` is "toMagic",
    // `fromMagic` must be local and `toMagic` must not be; without `otherMagic`, both must be
    // local. A missing label falls back to the default of `checkLocalMagic`.
    for (const name of ['fromMagic', 'toMagic'] as const)
      this.checkLocalMagic(body[name], name, name !== otherMagic, labels?.localMagic);
    ensure(!namesDApp || body.dappid, 'PROP_IS_REQUIRE', { prop: 'dappid', target });
  }

  /**
   * A missing recipient also differs from the sender and would pass, so `verifyFrame` requires one
   * first.
   */
  checkOtherRecipient({ senderId, recipientId }: TransactionBody): void {
    ensure(recipientId !== senderId, 'SHOULD_NOT_BE', {
      to_compare_prop: `senderId ${senderId}`,
      to_target: 'body',
      be_compare_prop: `recipientId ${recipientId}`,
    });
  }

  verifyStorageKey({ storage }: TransactionBody, { recipient, storageKey, labels }: Frame): void {
    if (recipient === 'up to the host') return;
    const target = 'body';
    // A type without a storage key must have no storage at all. For the others only the key is
    // compared here, and the value is left to the type's own `verify`.
    if (storageKey === undefined) return ensure(!storage, 'SHOULD_NOT_EXIST', { prop: 'storage', target });
    ensure(storage, 'PROP_IS_REQUIRE', { prop: 'storage', target });
    ensure(storage.key === storageKey, 'SHOULD_BE', {
      to_compare_prop: `${labels?.storageKey ?? 'storage.key'} ${storage.key}`,
      to_target: 'storage',
      be_compare_prop: storageKey,
    });
  }

  /** @param isLocal false for the magic that must be another chain's. */
  checkLocalMagic(magic: string, name: string, isLocal = true, label = 'local chain magic'): void {
    // Compares two booleans, so one line serves both directions. For the chain's own magic with
    // `isLocal` false, true meets false and the check refuses with `SHOULD_NOT_BE`.
    const isAsExpected = (magic === this.configHelper.magic) === isLocal;
    ensure(isAsExpected, isLocal ? 'SHOULD_BE' : 'SHOULD_NOT_BE', {
      to_compare_prop: `${name} ${magic}`,
      to_target: 'body',
      be_compare_prop: label,
    });
  }
}
