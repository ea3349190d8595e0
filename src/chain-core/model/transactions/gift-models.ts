/*
 * Defines the fields of the records that give an asset away, claim it, put it in trust and sign
 * for it. A claiming record embeds a full copy of the record it answers: a grab contains the gift,
 * and a signing contains the trust, next to the signature of the transaction that made it. A
 * changed field number in a gift or trust therefore also changes the encoding of the records that
 * embed it.
 */
import { hex, list, message, optional, text, uint32 } from '../wire/fields';
import { defineModel } from '../wire/message-model';
import { parentAssetType } from './asset-models';
import { cipherPublicKeys, ciphertextSignature, taxInformation } from './shared-models';

// The records of gifts, grabs, trusts, and signatures for trusts

export enum GIFT_DISTRIBUTION_RULE {
  AVERAGE = 0,
  RANDOM = 1,
  /** Like `RANDOM`, but the gift must list the addresses that can grab. */
  RANDOM_IN_RANGE = 2,
}

export class GiftAssetModel extends defineModel('GiftAssetModel', {
  ...cipherPublicKeys,
  sourceChainMagic: text(2),
  sourceChainName: text(3),
  assetType: text(4),
  amount: text(5),
  totalGrabableTimes: uint32(6),
  giftDistributionRule: uint32(8),
  beginUnfrozenBlockHeight: optional(uint32(7)),
}) {}

/**
 * The parent asset type takes number 4, so the fields after it are one higher than in
 * `GiftAssetModel`: the amount is 6 here and 5 there.
 */
export class GiftAnyModel extends defineModel('GiftAnyModel', {
  ...cipherPublicKeys,
  sourceChainMagic: text(2),
  sourceChainName: text(3),
  parentAssetType: parentAssetType(4),
  assetType: text(5),
  amount: text(6),
  totalGrabableTimes: uint32(7),
  giftDistributionRule: optional(uint32(9), 'set'),
  beginUnfrozenBlockHeight: optional(uint32(8)),
  ...taxInformation(10),
}) {}

/** The gift's block and transaction, by their signatures, and the share that the sender takes. */
const grabbed = {
  blockSignatureBuffer: hex(1, 'blockSignature'),
  transactionSignatureBuffer: hex(2, 'transactionSignature'),
  amount: text(3),
};

export class GrabAssetModel extends defineModel('GrabAssetModel', {
  ...grabbed,
  giftAsset: message(5, GiftAssetModel),
  ...ciphertextSignature(4),
}) {}

export class GrabAnyModel extends defineModel('GrabAnyModel', {
  ...grabbed,
  giftAny: message(5, GiftAnyModel),
  ...ciphertextSignature(4),
}) {}

/**
 * The chain's name is 3 and its magic 4, the reverse order of the gifts.
 */
export class TrustAssetModel extends defineModel('TrustAssetModel', {
  trustees: list(text(1)),
  numberOfSignFor: uint32(2),
  sourceChainName: text(3),
  sourceChainMagic: text(4),
  assetType: text(5),
  amount: text(6),
}) {}

export class SignForAssetModel extends defineModel('SignForAssetModel', {
  transactionSignatureBuffer: hex(1, 'transactionSignature'),
  trustSenderId: text(2),
  trustRecipientId: text(3),
  trustAsset: message(4, TrustAssetModel),
}) {}
