/*
 * Checks the transaction models of several chain generations against exact bytes and JSON. The
 * byte tests join hex pieces in wire order, so a moved field number or a changed default shows up
 * at once. Models come from the shared `transfer` record, and each call of `makeTransfer` builds a
 * fresh one, so a test can change its model without disturbing the others. Later tests cover
 * lookup by code, transactions inside blocks, and the views of exchange and gift assets. Several
 * of them read, assign and freeze one object in turn, so the order of their steps matters.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { ToExchangeAnyModel, ToExchangeAssetModel, ToExchangeSpecialAssetModel } from './exchange-models';
import { GrabAssetModel } from './gift-models';
import { AccountSignatureModel } from './shared-models';
import { transactionModels, type TransactionOf } from './transaction-models';
import { transactionTypes } from './transaction-types';

const general = transactionModels('general');
const homeChain = transactionModels('homeChain');

const transfer = {
  version: 1,
  type: 'CLQ-CALTRIS-AST-01',
  senderId: 'bSender',
  senderPublicKey: '0a0b',
  fee: '12',
  fromMagic: 'W2RHN',
  toMagic: 'W2RHN',
  nonce: 0x01020304,
  signature: 'aabb',
  signSignature: 'ccdd',
  asset: { transferAsset: { assetType: 'CLQ', amount: '5' } },
};

/**
 * `changes` replaces whole top-level keys, without merging nested records. The model is the one
 * for AST-01 whatever `changes.type` says, which lets tests build a transaction whose type text
 * has an unknown code.
 */
function makeTransfer(changes: object = {}) {
  return general
    .getModel('AST-01')
    .fromObject({ ...transfer, ...changes }) as TransactionOf<'TRANSFER_ASSET'>;
}

it.each(['general', 'homeChain', 'dunmore'] as const)(
  'no two types of a %s chain share a code',
  (generation) => {
    // A type without codes in this generation adds nothing to the list.
    const codes = Object.values(transactionTypes).flatMap(({ codes }) => codes[generation] ?? []);
    // `indexOf` finds the first place of a code, so just the repeats stay: AST-01, AST-02, AST-01
    // would give one AST-01, and the failure would name it.
    expect(codes.filter((code, index) => codes.indexOf(code) !== index)).toEqual([]);
  },
);

describe('a transaction', () => {
  // The pieces are version, type, sender, public key and fee. A tag is 8 times the field number
  // plus the wire type: the fee has number 9 and wire type 2, so 74 or `4a`, then the length 2 and
  // the text "12" as `3132`.
  const start =
    '0801' + '1212434c512d43414c545249532d4153542d3031' + '1a076253656e646572' + '22020a0b' + '4a023132';
  const magics = '7205573252484e' + '7a05573252484e';
  // The inner record takes 8 bytes: 5 for "CLQ" and 3 for "5", each with its tag and length. With
  // `0a08` before it, the asset has 10 bytes, hence the length `0a` after its tag `ba01` below.
  const asset = '0a08' + '1a03434c51' + '220135';

  it('is signed without the later signatures', () => {
    // The nonce is a fixed 32-bit number with the least byte first, so 0x01020304 becomes
    // `04030201`. Its tag `9501` is 149, which is 8 * 18 + 5.
    const [nonce, signature, signSignature] = ['950104030201', '9a0102aabb', 'aa0102ccdd'];
    const bytes = (...skip: boolean[]) => bytesToHex(makeTransfer().getBytes(...skip));
    expect(bytes()).toBe(`${start}${magics}${nonce}${signature}${signSignature}ba010a${asset}`);
    // The first flag leaves out `signature` and the second `signSignature`. Both are off by
    // default, so a plain `getBytes()` contains the two.
    expect(bytes(false, true)).toBe(`${start}${magics}${nonce}${signature}ba010a${asset}`);
    expect(bytes(true, true)).toBe(`${start}${magics}${nonce}ba010a${asset}`);
  });

  it('has no nonce on the home chain, and numbers one lower after it', () => {
    const sent = homeChain.getModel('AST-02').fromObject(transfer);
    // The signature moves from number 19 to 18, so its tag falls by 8 from `9a01` to `9201`; the
    // other two tags shift likewise. The type text still ends in AST-01, because `getModel` chose
    // the model and the record kept its own type.
    expect(bytesToHex(sent.getBytes())).toBe(`${start}${magics}920102aabba20102ccddb2010a${asset}`);
    expect(sent.toJSON()).not.toHaveProperty('nonce');
    expect(sent.nonce).toBeUndefined();
  });

  it('writes numeric remark keys first, in any order of setting them', () => {
    const sent = makeTransfer({ remark: { b: '1', '10': '2', a: '3' } });
    // The entry must reach the record behind the map, or the bytes would lack it. JavaScript lists
    // integer-like keys first in rising order and the others as they were added: 2, 10, b, a.
    sent.remarkMap.set('2', '4');
    const decoded = general.decode(sent.getBytes());
    expect(JSON.stringify(decoded.toJSON().remark)).toBe('{"2":"4","10":"2","b":"1","a":"3"}');
    expect(decoded.getBytes()).toEqual(sent.getBytes());
  });

  it('counts the blobs that its remark refers to', () => {
    // The hash has 64 hex digits, so 32 bytes, in mixed case to show that its text is kept as
    // given.
    const blob = `blob+sha256+hex://${'aB'.repeat(32)}?size=`;
    const sent = makeTransfer({
      remark: {
        one: `${blob}100`,
        two: `${blob}20`,
        none: `${blob}`,
        bad: `${blob}abc`,
        more: `${blob}1?`,
        other: 'x',
      },
    });
    expect([...sent.blobMap.keys()]).toEqual(['one', 'two', 'none']);
    expect(sent.blobMap.get('one')).toEqual(['SHA256', 'aB'.repeat(32), new Uint8Array(32).fill(0xab), 100]);
    // 100 + 20 + 0: a reference with an empty size is in the map but adds nothing. A transaction
    // without a remark has the size 0.
    expect([sent.blobSize, makeTransfer().blobSize]).toEqual([120, 0]);
  });

  it('keeps its storage entry, and the upper case of a public key, in JSON', () => {
    const { storageKey, storageValue, senderPublicKey } = makeTransfer({
      storageKey: 'assetType',
      storageValue: '',
      senderPublicKey: 'ABCD',
    }).toJSON();
    // The empty value is left out of JSON although its key is there.
    expect([storageKey, storageValue, senderPublicKey]).toEqual(['assetType', undefined, 'ABCD']);
  });

  it('is found by its type, and by its signature if one is given', () => {
    const sent = makeTransfer();
    const [Transfer, Destroy] = [general.getModel('AST-01'), general.getModel('AST-02')];
    expect(sent.as(Transfer)).toBe(sent);
    expect(sent.as(Transfer, 'aabb')).toBe(sent);
    // `??` goes on to the second lookup when the first finds nothing, so this line covers both a
    // wrong signature and a wrong type.
    expect(sent.as(Transfer, 'aabc') ?? sent.as(Destroy)).toBeUndefined();
  });
});

it('a code can mean different types in two generations', () => {
  expect([general.VK.get('AST-02'), homeChain.VK.get('AST-02')]).toEqual(['DESTROY_ASSET', 'TRANSFER_ASSET']);
  // The key is spelled this way in the table of this generation, and a lookup has to use the same
  // spelling.
  expect(transactionModels('dunmore').KV.get('DESTORY_ASSET')).toBe('AST-02');
  // Just the last two parts of a type make its code; the parts before them may differ between
  // chains.
  expect(general.trsTypeToV('RVLN-RAVELIN-AST-02')).toBe('AST-02');
  expect(() => general.decode(makeTransfer({ type: 'CLQ-CALTRIS-ANY-00' }).getBytes())).toThrow(
    'Invalid transaction base type: ANY-00',
  );
});

describe('a transaction in a block', () => {
  it('is decoded once, and cannot be changed there', () => {
    const entry = general.TransactionInBlock.fromObject({ transaction: transfer, tIndex: 0, height: 7 });
    const { transaction } = entry;
    expect(transaction.toJSON()).toEqual(makeTransfer().toJSON());
    expect(entry.transaction).toBe(transaction);
    expect(() => (transaction.fee = '1')).toThrow(TypeError);
    // `encodeOnce` remembers the bytes of a read-only model, and `decodeOnce` then returns that
    // same model for them. Without `freeze()`, it would have to decode a new one.
    const sent = makeTransfer().freeze();
    entry.transaction = sent;
    expect(entry.transaction).toBe(sent);
  });

  it('refuses a type that is unknown or false, and any change once it is read-only', () => {
    const entry = new general.TransactionInBlock();
    expect(() => (entry.transaction = makeTransfer({ type: 'CLQ-CALTRIS-ANY-00' }))).toThrow('ANY-00');
    expect(() => general.TransactionInBlock.fromObject({ transaction: { type: 'A-B-ANY-01' } })).toThrow(
      'ANY-01',
    );
    // The refused assignment left no usable type behind, so reading fails too.
    expect(() => entry.transaction).toThrow('Invalid transaction base type');
    entry.transaction = makeTransfer();
    // The entry now claims AST-02 while its transaction is AST-01, and reading has to notice the
    // difference.
    entry._trs_base_type = 'AST-02';
    expect(() => entry.transaction).toThrow('Invalid transaction base type: AST-02');
    // This comes last, because the entry stays read-only afterwards.
    expect(() => (entry.freeze().transaction = makeTransfer())).toThrow('unchangable state');
  });
});

it('shows the sides of an offer', () => {
  const sides = {
    toExchangeSource: 'A',
    beExchangeSource: 'B',
    toExchangeChainName: 'a',
    beExchangeChainName: 'b',
  };
  const assets = { toExchangeAsset: 'X', beExchangeAsset: 'Y' };
  const offer = new ToExchangeAssetModel({ ...sides, ...assets, toExchangeNumber: '5' });
  expect(offer.to).toEqual({ magic: 'A', chainName: 'a', assetType: 'X', amount: '5' });
  // The offer has a number for the `to` side alone, so `be` shows no amount.
  expect(offer.be).toEqual({ magic: 'B', chainName: 'b', assetType: 'Y' });

  const special = (exchangeDirection: number) => {
    const { to, be } = new ToExchangeSpecialAssetModel({
      ...sides,
      ...assets,
      exchangeNumber: '9',
      exchangeDirection,
    });
    return [to.amount, be.amount];
  };
  // Direction 0 puts the number 9 on the `be` side, and direction 1 on the `to` side.
  expect([special(0), special(1)]).toEqual([
    [undefined, '9'],
    ['9', undefined],
  ]);
  expect(new ToExchangeAnyModel(sides).be.beExchangeAssetPrealnum).toBe('1');
});

it('the signature for a cipher key can be set, changed and removed', () => {
  const grab = new GrabAssetModel({ ciphertextSignature: { publicKey: 'aa', signature: 'bb' } });
  const without = new GrabAssetModel().getBytes();
  expect(grab.ciphertextSignature?.toJSON()).toEqual({ publicKey: 'aa', signature: 'bb' });
  const changed = new AccountSignatureModel({ publicKey: 'aa', signature: 'cc' });
  grab.ciphertextSignature = changed;
  changed.signature = 'dd';
  // The same object is assigned again after its change. A setter that skipped an object it already
  // knows could still give "cc".
  grab.ciphertextSignature = changed;
  expect(grab.ciphertextSignature.signature).toBe('dd');
  grab.ciphertextSignature = undefined;
  // Equal bytes prove that no empty message remains in place of the removed signature.
  expect(grab.getBytes()).toEqual(without);
});
