/**
 * Field numbers for the models that have none in their own tables: a field's number is its place in the list. Blocks
 * are stored, signed and exchanged with these numbers, so add names only at the end, and never remove any.
 */
function numbered<const Names extends readonly string[]>(...names: Names) {
  // Numbers start at 1: `numbered('type', 'bytes')` gives 1 for `type` and 2 for `bytes`. A name
  // given twice would keep only its last number. The cast restores the literal names, which
  // `Object.fromEntries` widens to string, so a misspelled name fails to compile.
  return Object.fromEntries(names.map((name, index) => [name, index + 1])) as Readonly<
    Record<Names[number], number>
  >;
}

/**
 * `parseBytesToSomeBlock` expects the version first, then the height. The size of a block assumes that its signatures
 * have numbers below 16, which take one byte.
 */
export const BLOCK = numbered(
  'version',
  'height',
  'blockSize',
  'timestamp',
  'signatureBuffer',
  'signSignatureBuffer',
  'generatorPublicKeyBuffer',
  'generatorSecondPublicKeyBuffer',
  'generatorEquity',
  'previousBlockSignature',
  'reward',
  'magic',
  'blockParticipation',
  'remark',
  'asset',
  'transactionInfo',
  'roundOfflineGeneratersHashMap',
  'numberOfTransactions',
  'payloadHashBuffer',
  'payloadLength',
  'statisticInfo',
  'transactionBufferList',
);

export const TYPED_BLOCK_HOLDER = numbered('type', 'bytes');

export const BLOCK_ASSET = numbered('genesisAsset', 'roundLastAsset', 'commonAsset');

/**
 * Some names also occur in `BLOCK`, with other numbers: `numberOfTransactions` is 3 here and 18
 * there, `statisticInfo` 7 and 21. The two tables can't stand in for each other.
 */
export const BLOCK_TRANSACTION_INFO = numbered(
  'startTindex',
  'offset',
  'numberOfTransactions',
  'payloadHashBuffer',
  'payloadLength',
  'blobSizeLong',
  'statisticInfo',
  'transactionInBlockBufferList',
);

/** The genesis block and round-end blocks have some of these fields in common, under the same numbers. */
export const GENESIS = numbered(
  'nextRoundDelegates',
  'newDelegates',
  'maxBeginBalance',
  'maxTxCount',
  'nextRoundGenerators',
  'assetChangeBuffer',
  'hashBuffer',
  'chainName',
  'assetType',
  'magic',
  'bnid',
  'beginEpochTimeLong',
  'genesisLocationName',
  'genesisAmount',
  'maxSupply',
  'minTransactionFeePerByte',
  'maxTransactionSize',
  'maxTransactionBlobSizeLong',
  'maxBlobSizePerTransaction',
  'maxBlockSize',
  'maxBlockBlobSizeLong',
  'maxTPSPerBlock',
  'consessusBeforeSyncBlockDiff',
  'maxDelegateTxsPerRound',
  'maxGrabTimesOfGiftAsset',
  'issueAssetMinChainAsset',
  'registerChainMinChainAsset',
  'maxApplyAndConfirmedBlockHeightDiff',
  'blockPerRound',
  'delegates',
  'whetherToAllowDelegateContinusElections',
  'whetherToAllowGeneratorContinusElections',
  'forgeInterval',
  'basicRewards',
  'rewardPercent',
  'ports',
  'rewardPerBlock',
  'accountParticipationWeightRatio',
  'blockParticipationWeightRatio',
  'averageComputingPower',
  'tpowOfWorkExemptionBlocks',
  'transactionPowOfWorkConfig',
  'maxMultipleOfAssetAndMainAsset',
  'issueEntityFactoryMinChainAsset',
  'maxMultipleOfEntityAndMainAsset',
  'maxVotesPerBlock',
  'voteMinChainAsset',
);

export const INCREASE_ASSET = numbered(
  'sourceChainName',
  'sourceChainMagic',
  'assetType',
  'increasedAssetPrealnum',
  'frozenMainAssetPrealnum',
);

/**
 * `stakeId` comes first and moves the names shared with `INCREASE_ASSET` up by one: `assetType` is
 * 4 here and 3 there.
 */
export const STAKE_ASSET = numbered(
  'stakeId',
  'sourceChainName',
  'sourceChainMagic',
  'assetType',
  'assetPrealnum',
  'beginUnstakeHeight',
);

export const CUSTOM = numbered('content');

/**
 * The same name has number 22 in `BLOCK`.
 */
export const MULTIPLE = numbered('transactionBufferList');

export const PROMISE = numbered('transactionBuffer');

/**
 * `transactionBuffer` is 2 here, but 1 in `PROMISE` and 3 in `MACRO_CALL`, depending on the names
 * before it.
 */
export const PROMISE_RESOLVE = numbered('promiseIdBuffer', 'transactionBuffer');

export const MACRO = numbered('inputBufferList', 'templateBuffer');

export const MACRO_CALL = numbered('macroIdBuffer', 'inputs', 'transactionBuffer');

/**
 * All ten numbers are below 16, so the tag of each field takes one byte.
 */
export const MACRO_INPUT = numbered(
  'type',
  'name',
  'keyPath',
  'pattern',
  'format',
  'base',
  'min',
  'max',
  'step',
  'calc',
);

/**
 * `_trs_bytes` carries a whole encoded transaction, and `_trs_base_type` the end of its type.
 * `tIndex` has number 3; the other name that a generation's `place` can have, `index`, has no
 * entry here.
 */
export const TRANSACTION_IN_BLOCK = numbered(
  '_trs_base_type',
  '_trs_bytes',
  'tIndex',
  'height',
  'transactionAssetChanges',
  'signatureBuffer',
  'signSignatureBuffer',
  'assetPrealnum',
  'numberOfSenderTransactions',
);

/**
 * `numberOfTransactionsHashMap` has its place here although not every generation counts types.
 * Leaving it out would give `assetStatisticHashMap` number 6 instead of 7.
 */
export const STATISTIC_INFO = numbered(
  'totalFee',
  'totalAsset',
  'totalChainAsset',
  'totalAccount',
  'magicAssetTypeTypeStatisticHashMap',
  'numberOfTransactionsHashMap',
  'assetStatisticHashMap',
);

export const TYPE_STATISTIC = numbered('typeStatisticHashMap', 'total', 'magic', 'assetType', 'index');

export const STATISTIC_COUNTERS = numbered('changeAmount', 'changeCount', 'moveAmount', 'transactionCount');

export const EXCEPTION = numbered(
  'message',
  'detailJSON',
  'PLATFORM',
  'CHANNEL',
  'BUSINESS',
  'MODULE',
  'FILE',
  'CODE',
);

/**
 * `type` and `types` are two fields with their own numbers. From `limit` on, number 16, the tags
 * take two bytes instead of one.
 */
export const QUERY_TRANSACTION = numbered(
  'type',
  'types',
  'signatureBuffer',
  'senderId',
  'recipientId',
  'dappid',
  'lns',
  'storage',
  'blockSignature',
  'minHeight',
  'maxHeight',
  'trusteeId',
  'purchaseDAppid',
  'range',
  'offset',
  'limit',
  'address',
  'numberOfSenderTransactions',
);

/**
 * `version` is last here, number 9, but first in `BLOCK`, and `height` is 1 instead of 2, so the
 * bytes of one can't be read as the other.
 */
export const NEW_BLOCK = numbered(
  'height',
  'signature',
  'previousBlockSignature',
  'timestamp',
  'totalFee',
  'numberOfTransactions',
  'generatorPublicKeyBuffer',
  'blockParticipation',
  'version',
);

/**
 * `paidsourceChainName` has a small "s", unlike `paidSourceChainMagic`. Lookups need it spelled
 * like this.
 */
export const SERVICE_PEER_INFO = numbered(
  'peerInfoDelay',
  'onlineUser',
  'productivity',
  'paidSourceChainMagic',
  'paidsourceChainName',
  'paidAssetType',
  'paidAmount',
  'paidType',
  'serviceNotesName',
  'noteIP',
  'delegateAddress',
  'developerVote',
  'systemDelegateVote',
  'dappOnChainBuy',
);

export const PEER_INFO = numbered(
  'uid',
  'height',
  'blockchainStatus',
  'serviceInfoJSON',
  'servicePeerInfoBufferList',
  'peerConsensus',
  'peerLinkCount',
);

export const PEER_CONSENSUS = numbered('version');

export const PROGRESS_EVENT = numbered('type', 'mode', 'reportedLoaded', 'reportedBuffer', 'total');

/**
 * Each progress event has a number of its own, 2 to 6, so several can be present in one message.
 */
export const NODE_STATUS = numbered(
  'currentStatus',
  'rebuildingProgressEvent',
  'peerScanningProgressEvent',
  'replayBlockProgressEvent',
  'generatingProgressEvent',
  'rollbackProgressEvent',
);

/**
 * Look up the last name as it is spelled here, `expriedTimeLong`.
 */
export const OPEN_BLOB_RETURN = numbered(
  'status',
  'error',
  'descriptor',
  'contentType',
  'size',
  'chunkSize',
  'expriedTimeLong',
);
