import { TypedMap } from '#toolkit/collections';
import { cacheGetter } from '#toolkit/members';
import { embedded } from '../wire/embedded';
import { hex, int32, list, map, message, optional, text, uint32 } from '../wire/fields';
import { defineModel } from '../wire/message-model';

// Small models for several purposes

export class Fraction extends defineModel('Fraction', {
  numerator: int32(1),
  denominator: int32(2),
}) {}

/** A fraction of whole numbers of any size, as decimal texts. */
export class FractionBigIntModel extends defineModel('FractionBigIntModel', {
  numerator: text(1),
  denominator: text(2),
}) {}

export class Range extends defineModel('Range', {
  start: uint32(1),
  end: uint32(2),
}) {}

/** `prevWeight` units of the offered asset cost `nextWeight` units of the wanted one. */
export class RateModel extends defineModel('RateModel', {
  prevWeight: text(1),
  nextWeight: text(2),
}) {}

export class TaxInformationModel extends defineModel('TaxInformationModel', {
  taxCollector: text(1),
  taxAssetPrealnum: text(2),
}) {}

/** The proof for a cipher key: a signature with its public key. Nobody needs the second pair. */
export class AccountSignatureModel extends defineModel('AccountSignatureModel', {
  publicKeyBuffer: hex(1, 'publicKey'),
  signatureBuffer: hex(2, 'signature'),
  secondPublicKeyBuffer: optional(hex(3, 'secondPublicKey')),
  signSignatureBuffer: optional(hex(4, 'signSignature')),
}) {}

// Fields that several assets have

export const taxInformation = (number: number) => ({
  taxInformation: optional(message(number, TaxInformationModel)),
});

/** Only the owner of one of these keys can take the gift or the offer. Without keys, anybody in its range can. */
export const cipherPublicKeys = {
  cipherPublicKeysBuffer: list(hex(1, 'cipherPublicKeys')),
};

/** Proves that the sender has the secret of one of the cipher keys. */
export const ciphertextSignature = (number: number) => ({
  ciphertextSignatureBuffer: optional(embedded(number, 'ciphertextSignature', AccountSignatureModel)),
});

/** The entry by which a transaction can be found. */
export class TransactionBaseStorageModel extends defineModel('TransactionBaseStorageModel', {
  key: text(1),
  value: text(2),
}) {}

export class TemplateRemark extends defineModel('TemplateRemark', {
  remark: map(text(1)),
}) {
  @cacheGetter
  get remarkMap(): TypedMap<string> {
    return new TypedMap(this.remark);
  }
}

export class FeeRateModel extends defineModel('FeeRateModel', {
  senderPaidFeeRate: message(1, Fraction),
  recipientPaidFeeRate: message(2, Fraction),
}) {}
