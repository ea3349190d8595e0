/*
 * Defines the messages with which nodes ask for transactions, announce blocks and report about
 * themselves and their services. Some fields exist only in certain generations, so functions build
 * those classes from a `Generation`, and `peerModels` keeps one set for each generation name. The
 * remaining classes are the same for all generations. Where the plain form of a value differs from
 * the sent one, accessors or an `assign` override convert it.
 */
import {
  NEW_BLOCK,
  OPEN_BLOB_RETURN,
  PEER_CONSENSUS,
  PEER_INFO,
  QUERY_TRANSACTION,
  SERVICE_PEER_INFO,
} from '../field-numbers';
import { GENERATIONS, type Generation, type GenerationName } from '../generation';
import { TransactionBaseStorageModel } from '../transactions/shared-models';
import { embedded } from '../wire/embedded';
import { computed, hex, hidden, list, message, optional, text, uint32, uint64, when } from '../wire/fields';
import { defineModel } from '../wire/message-model';
import { ExceptionModel } from './exception-model';
import { NodeStatusModel } from './node-status';

/** Asks a node for transactions. Only fields that are set restrict the result; `offset` and `limit` select a page. */
function queryTransactionArgModel({ name }: Generation) {
  // Binary values have two names: `signatureBuffer` in the message and `signature`, as hex text,
  // in the plain form. A query without a signature has no `signature` in its JSON at all.
  return defineModel('QueryTransactionArgModel', {
    type: text(QUERY_TRANSACTION.type),
    types: list(text(QUERY_TRANSACTION.types)),
    signatureBuffer: optional(hex(QUERY_TRANSACTION.signatureBuffer, 'signature')),
    senderId: text(QUERY_TRANSACTION.senderId),
    recipientId: text(QUERY_TRANSACTION.recipientId),
    dappid: text(QUERY_TRANSACTION.dappid),
    lns: text(QUERY_TRANSACTION.lns),
    storage: optional(message(QUERY_TRANSACTION.storage, TransactionBaseStorageModel)),
    blockSignature: text(QUERY_TRANSACTION.blockSignature),
    // JSON has a height of 0, too: nothing matches a `maxHeight` of 0.
    minHeight: optional(uint32(QUERY_TRANSACTION.minHeight), 'set'),
    maxHeight: optional(uint32(QUERY_TRANSACTION.maxHeight), 'set'),
    ...when(name === 'dunmore', {
      numberOfSenderTransactions: uint32(QUERY_TRANSACTION.numberOfSenderTransactions),
    }),
    trusteeId: text(QUERY_TRANSACTION.trusteeId),
    purchaseDAppid: text(QUERY_TRANSACTION.purchaseDAppid),
    range: text(QUERY_TRANSACTION.range),
    offset: uint32(QUERY_TRANSACTION.offset),
    limit: uint32(QUERY_TRANSACTION.limit),
    /** The address of the sender or the recipient. */
    address: text(QUERY_TRANSACTION.address),
  });
}

/** Announces the last block of a node's chain. */
function newBlockModel({ delegates }: Generation) {
  // Generations without delegates have no `blockParticipation`. A value given for it there is
  // dropped and doesn't appear after decoding.
  return defineModel('NewBlockModel', {
    height: uint32(NEW_BLOCK.height),
    signature: text(NEW_BLOCK.signature),
    previousBlockSignature: text(NEW_BLOCK.previousBlockSignature),
    timestamp: uint32(NEW_BLOCK.timestamp),
    totalFee: text(NEW_BLOCK.totalFee),
    numberOfTransactions: uint32(NEW_BLOCK.numberOfTransactions),
    generatorPublicKeyBuffer: hex(NEW_BLOCK.generatorPublicKeyBuffer, 'generatorPublicKey'),
    ...when(delegates, { blockParticipation: text(NEW_BLOCK.blockParticipation) }),
    version: uint32(NEW_BLOCK.version),
  });
}

/** The services that a node offers, and their prices. */
function servicePeerInfoModel({ delegates }: Generation) {
  // The fields are kept in a constant because the setter below needs their names, too. They depend
  // on the generation, so the same record can fill more fields in one generation than in another.
  const fields = {
    peerInfoDelay: uint32(SERVICE_PEER_INFO.peerInfoDelay),
    onlineUser: uint32(SERVICE_PEER_INFO.onlineUser),
    productivity: text(SERVICE_PEER_INFO.productivity),
    paidSourceChainMagic: text(SERVICE_PEER_INFO.paidSourceChainMagic),
    paidsourceChainName: text(SERVICE_PEER_INFO.paidsourceChainName),
    paidAssetType: text(SERVICE_PEER_INFO.paidAssetType),
    paidAmount: text(SERVICE_PEER_INFO.paidAmount),
    paidType: uint32(SERVICE_PEER_INFO.paidType),
    serviceNotesName: text(SERVICE_PEER_INFO.serviceNotesName),
    noteIP: text(SERVICE_PEER_INFO.noteIP),
    ...when(delegates, {
      delegateAddress: text(SERVICE_PEER_INFO.delegateAddress),
      developerVote: text(SERVICE_PEER_INFO.developerVote),
      systemDelegateVote: text(SERVICE_PEER_INFO.systemDelegateVote),
    }),
    dappOnChainBuy: text(SERVICE_PEER_INFO.dappOnChainBuy),
  };
  return class extends defineModel('ServicePeerInfoModel', fields) {
    /** All fields as a plain record. Setting it clears the fields that the new record lacks. */
    get servicePeerInfo(): object {
      return this.toJSON();
    }

    set servicePeerInfo(record: object) {
      const values = record as Record<string, unknown>;
      // Goes through the field names of the model, not those of the record. A name that the record
      // lacks is set to undefined, which clears the old value, and a name that the model lacks is
      // ignored. For example, after `{ onlineUser: 4 }` is set, `paidsourceChainName` reads as an
      // empty text.
      Object.assign(this, Object.fromEntries(Object.keys(fields).map((name) => [name, values[name]])));
    }
  };
}

/** The node's consensus version. */
export class PeerConsensusModel extends defineModel('PeerConsensusModel', {
  version: uint32(PEER_CONSENSUS.version),
}) {}

/** A node's report about itself. */
function peerInfoModel(ServicePeerInfoModel: ReturnType<typeof servicePeerInfoModel>) {
  // The service model is passed in because its fields depend on the generation. Each entry of
  // `servicePeerInfoBufferList` appears in the plain form under `servicePeerInfo`, as an instance
  // of that model.
  return class PeerInfoModel extends defineModel('PeerInfoModel', {
    uid: text(PEER_INFO.uid),
    height: uint32(PEER_INFO.height),
    blockchainStatus: optional(message(PEER_INFO.blockchainStatus, NodeStatusModel), 'set'),
    serviceInfo: optional(computed<unknown>(), 'set'),
    servicePeerInfoBufferList: list(
      embedded(PEER_INFO.servicePeerInfoBufferList, 'servicePeerInfo', ServicePeerInfoModel),
    ),
    peerConsensus: optional(message(PEER_INFO.peerConsensus, PeerConsensusModel), 'set'),
    peerLinkCount: uint32(PEER_INFO.peerLinkCount),
    serviceInfoJSON: hidden(text(PEER_INFO.serviceInfoJSON)),
  }) {
    /**
     * Keeps the parsed value, so that repeated reads return the same object. Changes made inside
     * that object don't reach `serviceInfoJSON`; only setting `serviceInfo` does.
     */
    private parsedServiceInfo?: unknown;

    /** Any JSON that the node's services provide. */
    get serviceInfo(): unknown {
      // An empty text means that there is no service info. It must not reach `JSON.parse`, which
      // throws on it.
      if (this.serviceInfoJSON) this.parsedServiceInfo ??= JSON.parse(this.serviceInfoJSON);
      return this.parsedServiceInfo;
    }

    set serviceInfo(info: unknown) {
      this.parsedServiceInfo = info;
      // Falsy info, such as undefined or 0, is sent as an empty text, so the receiving node reads
      // undefined.
      this.serviceInfoJSON = info ? JSON.stringify(info) : '';
    }

    override assign(record: Readonly<Record<string, unknown>>): void {
      super.assign(record);
      // `serviceInfo` is computed and its JSON field is hidden, so the plain value has to go
      // through the setter to reach the message. Without a value, the present info stays.
      if (record['serviceInfo']) this.serviceInfo = record['serviceInfo'];
    }
  };
}

/** The response to a request to open a blob, on Dunmore. */
export class OpenBlobReturnModel extends defineModel('OpenBlobReturnModel', {
  status: uint32(OPEN_BLOB_RETURN.status),
  error: optional(message(OPEN_BLOB_RETURN.error, ExceptionModel)),
  descriptor: uint32(OPEN_BLOB_RETURN.descriptor),
  contentType: text(OPEN_BLOB_RETURN.contentType),
  size: uint32(OPEN_BLOB_RETURN.size),
  chunkSize: uint32(OPEN_BLOB_RETURN.chunkSize),
  /** Milliseconds since 1970, by the clock of the responding node. */
  expriedTimeLong: uint64(OPEN_BLOB_RETURN.expriedTimeLong, 'expriedTime'),
}) {
  /** `expriedTime` can have a fraction, which the message can't contain. */
  override assign({ expriedTime, ...record }: Readonly<Record<string, unknown>>): void {
    // Rounds down, so the blob never seems to stay open longer than the node said: 1500.7 becomes
    // 1500. A missing or zero time is left out of the record completely, because
    // `Number(undefined)` would give NaN.
    super.assign(expriedTime ? { ...record, expriedTime: Math.floor(Number(expriedTime)) } : record);
  }
}

function makeModels(generation: Generation) {
  // `PeerInfoModel` and the returned set must share this one class. Building it twice would give
  // two classes with equal fields, and instances of one would fail an `instanceof` check against
  // the other.
  const ServicePeerInfoModel = servicePeerInfoModel(generation);
  return {
    QueryTransactionArgModel: queryTransactionArgModel(generation),
    NewBlockModel: newBlockModel(generation),
    ServicePeerInfoModel,
    PeerInfoModel: peerInfoModel(ServicePeerInfoModel),
  };
}

export type PeerModels = ReturnType<typeof makeModels>;

/**
 * Filled on demand, one entry for each generation name that was asked for.
 */
const models: Partial<Record<GenerationName, PeerModels>> = {};

/** The models of this file that differ between the generations. */
export function peerModels(generation: GenerationName): PeerModels {
  // Later calls return the same classes, so models from different callers can be compared by
  // class. Building them again on each call would break that.
  return (models[generation] ??= makeModels(GENERATIONS[generation]));
}
