import { hex, message, optional, text, uint32 } from '../wire/fields';
import { defineModel } from '../wire/message-model';

// The records of transactions about accounts, DApp ids and new chains

export class UsernameModel extends defineModel('UsernameModel', {
  alias: text(1),
}) {}

/** Registers the public key of the pay secret. From then on, the account must also sign with that key. */
export class SignatureModel extends defineModel('SignatureModel', {
  publicKeyBuffer: hex(1, 'publicKey'),
}) {}

export class VoteModel extends defineModel('VoteModel', {
  equity: text(1),
}) {}

export enum DAPP_TYPE {
  /** Its users pay `purchaseAsset`. */
  PAID = 0,
  FREE = 1,
}

export class DAppModel extends defineModel('DAppModel', {
  sourceChainName: text(1),
  sourceChainMagic: text(2),
  dappid: text(3),
  type: uint32(4),
  purchaseAsset: optional(text(5)),
}) {}

export class DAppPurchasingModel extends defineModel('DAppPurchasingModel', {
  dappAsset: message(1, DAppModel),
}) {}

export class MarkModel extends defineModel('MarkModel', {
  content: text(1),
  action: text(2),
  dapp: message(3, DAppModel),
}) {}

/** The certificate of a new chain as JSON text. */
export class RegisterChainModel extends defineModel('RegisterChainModel', {
  genesisBlock: text(1),
}) {}
