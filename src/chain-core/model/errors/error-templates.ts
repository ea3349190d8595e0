/**
 * The messages of the chain core's coded errors, with placeholders in braces. The code of an entry is its place in its
 * group ("001-11002" is the second of group 11): add new entries at the end of a group, and never remove any.
 */
export const errorTemplates = {
  // General checks
  '00': {
    PARAM_LOST: 'params {param} lost',
    PROP_IS_REQUIRE: '{prop} in {target} is required',
    PROP_IS_INVALID: '{prop} in {target} is invalid',
    NOT_MATCH: '{to_compare_prop} in {to_target} and {be_compare_prop} in {be_target} not match',
    PROP_SHOULD_GT_FIELD: '{prop} in {target} should greater than {field}',
    PROP_SHOULD_GTE_FIELD: '{prop} in {target} should greater than or equals to {field}',
    PROP_SHOULD_LT_FIELD: '{prop} in {target} should less than {field}',
    PROP_SHOULD_LTE_FIELD: '{prop} in {target} should less than or equals to {field}',
    PROP_SHOULD_EQ_FIELD: '{prop} in {target} should equals to {field}',
    SHOULD_BE: '{to_compare_prop} in {to_target} should be {be_compare_prop}',
    SHOULD_NOT_BE: '{to_compare_prop} in {to_target} should not be {be_compare_prop}',
    NOT_EXIST: '{prop} in {target} not exist',
    SHOULD_NOT_EXIST: '{prop} in {target} should not exist',
    TRANSACTION_FEE_NOT_ENOUGH: 'Transaction fee is not enough, errorId {errorId}, minFee {minFee}',
    NOT_IN_EXPECTED_RANGE: '{prop} in {target} not in [{min}, {max}]',
    OVER_LENGTH: '{prop} in {target} is over length {limit}',
    SHOULD_NOT_START_WITH_OR_END_WITH: '{prop} in {target} should not start with or end with {field}',
    NOT_A_STRING: '{prop} in {target} not a string, value {value}',
    NOT_A_IP: '{prop} in {target} not a ip, value {value}',
    NOT_A_IPV4: '{prop} in {target} not a ipv4, value {value}',
    NOT_A_IPV6: '{prop} in {target} not a ipv6, value {value}',
    NOT_A_LONGITUDE_LATITUDE: '{prop} in {target} not a longitude-latitude, value {value}',
    NOT_A_LONGITUDE: '{prop} in {target} not a longitude, value {value}',
    NOT_A_LATITUDE: '{prop} in {target} not a latitude, value {value}',
    NOT_A_ADDRESS: '{prop} in {target} not a address, value {value}',
    NOT_A_LOCATION_NAME: '{prop} in {target} not a locationName, value {value}',
    NOT_A_DNS: '{prop} in {target} not a dns, value {value}',
    NOT_A_EMAIL: '{prop} in {target} not a email, value {value}',
    NOT_A_URL: '{prop} in {target} not a url, value {value}',
    PERMISSION_DENIED: 'Permission denied at operation {operationName}',
    SHOULD_NOT_INCLUDE: '{prop} in {target} should not inclue {value}',
    SHOULD_INCLUDE: '{prop} in {target} should inclue {value}',
    SHOULD_NOT_DUPLICATE: '{prop} in {target} should not duplicate',
    ALREADY_EXIST: '{prop} in {target} already exist, errorId {errorId}',
    GENESIS_DELEGATE_NOT_ENOUGH: 'Genesis delegate not enough, at least {expected}, actual {actual}',
    PROP_SHOULD_BE_ARRAY: '{prop} in {target} should be array',
    INVALID_BLOCK_GENERATOR: 'Invalid block generator, reason {reason}',
    TRAN_POW_VERIFY_FAIL: "Transaction's porf of work verify fail",
    NOT_FOUND: '{prop} not found',
    TOO_LARGE: '{prop} in {target} is too large, errorId {errorId}',
    PROP_LENGTH_SHOULD_LT_FIELD: '{prop} length in {target} should less than {field}',
    PROP_LENGTH_SHOULD_LTE_FIELD: '{prop} length in {target} should less than or equals to {field}',
    PROP_LENGTH_SHOULD_GT_FIELD: '{prop} length in {target} should greater than {field}',
    PROP_LENGTH_SHOULD_GTE_FIELD: '{prop} length in {target} should greater than or equals to {field}',
    PROP_LENGTH_SHOULD_EQ_FIELD: '{prop} length in {target} should equals to {field}',
    PROP_LENGTH_SHOULD_NOT_EQ_FIELD: '{prop} length in {target} should not equals to {field}',
    INVALID_TRANSACTION_BASE_TYPE: 'Invalid transaction base type: {base_type}',
    INVALID_BLOCK_CONSTRUCTOR: 'Invalid block constructor: {name}',
    INVALID_BLOCK_TYPE: 'Invalid block type: {type}',
    CUSTOM_TRANS_VERIFY_FAIL: 'Custom transaction verify fail: {message}',
    DISABLED_CREATE_TRANSACTION: 'Disabled create {trsName} Transaction',
    DISABLED_INSERT_TRANSACTION: 'Disabled insert {trsName} Transaction',
    TRANSACTION_IS_IN_UNCHANGABLE_STATE: 'Transaction is in unchangable state',
    ASSETSTATISTIC_INDEX_ALREADY_IN_USE: 'AssetStatistic index: {index} already in use',
    INVALID_SIGNATURE: 'Invalid {taskLabel} signature',
    INVALID_SIGNSIGNATURE: 'Invalid {taskLabel} signSignature',
    INVALID_BASE_TYPE: 'Invalid base type {base_type}',
    UNREGISTERED_TRANSACTION_FACTORY: 'Unregistered TransactionFactory {factoryName}',
    UNREGISTERED_TRANSACTION_BASE_TYPE: 'Unregistered Transaction base type {trs_base}',
    UNREGISTERED_TRANSACTION_TYPE: 'Unregistered Transaction type {trs_key}',
    INVALID_FROMAUTHSIGNATURE: 'Invalid {taskLabel} fromAuthSignature',
    INVALID_FROMAUTHSIGNSIGNATURE: 'Invalid {taskLabel} fromAuthSignSignature',
    INVALID_TOAUTHSIGNATURE: 'Invalid {taskLabel} toAuthSignature',
    INVALID_TOAUTHSIGNSIGNATURE: 'Invalid {taskLabel} toAuthSignSignature',
    INVALID_MACRO_INPUT_TYPE: 'Invalid macro input type: {type}',
    ALREADY_EXPIRED: '{prop} in {target} already expired',
  },
  // Transactions against the state of the chain
  '11': {
    PROP_LOSE: '{prop} in {target} lose',
    ACCOUNT_FROZEN: 'Account with address {address} was frozen, status {status}, errorId {errorId}',
    TRANSACTION_SIGN_SIGNATURE_IS_REQUIRED:
      'Transaction signSignature is required, signature {signature} senderId {senderId} applyBlockHeight {applyBlockHeight} type {type}',
    TRANSACTION_SENDER_SECOND_PUBLICKEY_ALREADY_CHANGE:
      'Transaction sender second secret have already change, signature {signature} senderId {senderId} applyBlockHeight {applyBlockHeight} type {type}',
    TRANSACTION_SHOULD_NOT_HAVE_SENDER_SECOND_PUBLICKEY:
      'Transaction should not have senderSecondPublicKey, signature {signature} senderId {senderId} applyBlockHeight {applyBlockHeight} type {type}',
    TRANSACTION_SHOULD_NOT_HAVE_SIGN_SIGNATURE:
      'Transaction should not have signSignature, signature {signature} senderId {senderId} applyBlockHeight {applyBlockHeight} type {type}',
    INVALID_TRANSACTION_APPLY_BLOCK_HEIGHT:
      'Invalid transaction({signature}) apply block height, reason {reason}',
    INVALID_TRANSACTION_EFFECTIVE_BLOCK_HEIGHT:
      'Invalid transaction({signature}) effective block height, reason {reason}',
    INVALID_TRANSACTION_FROM_MAGIC:
      'Invalid transaction from magic, reason {reason} signature {signature} senderId {senderId} applyBlockHeight {applyBlockHeight} type {type}',
    INVALID_TRANSACTION_TO_MAGIC:
      'Invalid transaction to magic, reason {reason} signature {signature} senderId {senderId} applyBlockHeight {applyBlockHeight} type {type}',
    INVALID_TRANSACTION_TIMESTAMP:
      'Invalid transaction timestamp, reason {reason} signature {signature} senderId {senderId} applyBlockHeight {applyBlockHeight} type {type}',
    DAPPID_IS_NOT_EXIST: 'DAppid is not exist, dappid {dappid}',
    DAPPID_IS_ALREADY_EXIST: 'DAppid is already exist, dappid {dappid}, errorId {errorId}',
    LOCATION_NAME_IS_NOT_EXIST: 'LocationName is not exist, locationName {locationName}, errorId {errorId}',
    LOCATION_NAME_IS_ALREADY_EXIST:
      'LocationName is already exist, locationName {locationName}, errorId {errorId}',
    ENTITY_FACTORY_IS_NOT_EXIST: 'Entity factory is not exist, factoryId {factoryId}',
    ENTITY_FACTORY_IS_ALREADY_EXIST:
      'Entity factory is already exist, factoryId {factoryId}, errorId {errorId}',
    ENTITY_IS_NOT_EXIST: 'Entity is not exist, entityId {entityId}',
    ENTITY_IS_ALREADY_EXIST: 'Entity is already exist, entityId {entityId}, errorId {errorId}',
    UNKNOWN_RANGE_TYPE: 'Unknow rangeType, rangeType {rangeType}',
    INVALID_TRANSACTION_BYTE_LENGTH: 'Invalid transaction byte length, reason {reason}',
    NEED_PURCHASE_DAPPID_BEFORE_USE: 'Need purchase dappid before use, dappid {dappid}',
    NEED_VOTE_FOR_DAPPID_POSSESSOR_OVCORE_USE:
      'Need vote for dappid possessor before use, dappid {dappid}, errorId {errorId}',
    VERIFY_TRANSACTION_POW_OF_WORK_ERROR:
      'Verify transaction pow of work error, errorId {errorId}, reason {reason}',
    CAN_NOT_DELETE_LOCATION_NAME: 'Can not delete locationName {locationName}, reason {reason}',
    SET_LOCATION_NAME_MANAGER_FIELD:
      'Set locationName {locationName} manager field, reason {reason}, errorId {errorId}',
    SET_LOCATION_NAME_RECORD_VALUE_FIELD:
      'Set locationName {locationName} recordValue field, reason {reason}, errorId {errorId}',
    ASSET_NOT_ENOUGH: 'Asset not enough, reason {reason}, errorId {errorId}',
    ACCOUNT_REMAIN_EQUITY_NOT_ENOUGH: 'Account remain equity not enough, reason {reason}, errorId {errorId}',
    NOT_BEGIN_UNFROZEN_YET: 'Frozen asset is not begin to unfrozen yet, frozenId {frozenId}',
    FROZEN_ASSET_EXPIRATION: 'Frozen asset is already expiration, frozenId {frozenId}',
    UNFROZEN_TIME_USE_UP: 'Gift asset unfrozen time use up, frozenId {frozenId}',
    USERNAME_ALREADY_EXIST: 'Username already exist, errorId {errorId}',
    ACCOUNT_IS_ALREADY_AN_DELEGATE:
      'Account with address {address} is already an delegate, errorId {errorId}',
    ACCOUNT_IS_NOT_AN_DELEGATE: 'Account with address {address} is not an delegate, errorId {errorId}',
    DELEGATE_IS_ALREADY_ACCEPT_VOTE: 'Delegate with address {address} is already accept vote',
    DELEGATE_IS_ALREADY_REJECT_VOTE:
      'Delegate with address {address} is already reject vote, errorId {errorId}',
    FORBIDDEN: '{prop} in {target} is forbidden',
    ASSET_NOT_EXIST: 'Asset not exist, magic {magic} assetType {assetType}',
    ACCOUNT_NOT_DAPPID_POSSESSOR:
      'Account with address {address} not dappid {dappid} possessor, errorId {errorId}',
    ACCOUNT_NOT_LOCATION_NAME_POSSESSOR:
      'Account with address {address} not locationName {locationName} possessor, errorId {errorId}',
    ACCOUNT_NOT_ENTITY_POSSESSOR:
      'Account with address {address} not entityId {entityId} possessor, errorId {errorId}',
    DAPPID_NOT_FROZEN: 'DAppid not frozen, dappid {dappid}',
    DAPPID_ALREADY_FROZEN: 'DAppid already frozen, dappid {dappid}',
    LOCATION_NAME_NOT_FROZEN: 'LocationName not frozen, locationName {locationName}',
    LOCATION_NAME_ALREADY_FROZEN: 'LocationName already frozen, locationName {locationName}',
    ENTITY_NOT_FROZEN: 'Entity not frozen, entityId {entityId}',
    ENTITY_ALREADY_FROZEN: 'Entity already frozen, entityId {entityId}',
    NO_NEED_TO_PURCHASE_SPECIAL_ASSET: 'No need to purchase special asset',
    ONLY_TOP_LEVEL_LOCATION_NAME_CAN_EXCHANGE: 'Only top level location name can exchange',
    CAN_NOT_DESTROY_ENTITY: 'Can not destroy entityId {entityId}, reason {reason}',
    ENTITY_ALREADY_DESTROY: 'Entity already destroy, entityId {entityId}',
    ASSET_IS_ALREADY_MIGRATION: 'Asset is already migration, migrateCertificateId {migrateCertificateId}',
    NOT_EXIST_OR_EXPIRED: '{prop} in {target} not exist or expired',
    NOT_EXPECTED_RELATED_TRANSACTION:
      'Transaction with signature {signature} is not an expected related transaction',
    CAN_NOT_SECONDARY_TRANSACTION: 'Can not secondary transaction, reason {reason}',
    REGISTER_DELEGTE_QUOTA_FULL: 'The register delegate quota is full in round {round}',
    DELEGATE_CAN_NOT_MIGRATE_ASSET: 'Delegate can not migrate asset',
    MIGRATE_MAIN_ASSET_ONLY: 'You can only migrate main asset, {assetType} is not main asset {mainAsset}',
    CAN_NOT_CARRY_SECOND_PUBLICKEY: 'Can not carry second publicKey',
    CAN_NOT_CARRY_SECOND_SIGNATURE: 'Can not carry second signature',
    VOTE_RECENTLY: 'Account participate vote recently',
    POSSESS_FROZEN_ASSET: 'Account possess frozen asset',
    NEED_EMIGRATE_TOTAL_ASSET: 'Need emigrate total asset, address {address}',
    POSSESS_ASSET_EXCEPT_CHAIN_ASSET: 'Account possess asset expect chain asset',
    POSSESS_FROZEN_ASSET_EXCEPT_CHAIN_ASSET: 'Account possess frozen asset expect chain asset',
    ACCOUNT_CAN_NOT_BE_FROZEN:
      'Account with address {address} can not be frozen, reason {reason}, errorId {errorId}',
    TRUST_MAIN_ASSET_ONLY: 'You can only trust main asset, {assetType} is not main asset {mainAsset}',
    ACCOUNT_ALREADY_HAVE_USERNAME: 'Account already has a username, errorId {errorId}',
    ISSUE_ENTITY_TIMES_USE_UP: 'Issue entity times use up, entityFactory {entityFactory}',
    ASSET_ALREADY_EXIST: 'Asset already exist, magic {magic} assetType {assetType}',
    FROZEN_ASSET_NOT_EXIST_OR_EXPIRED:
      'Frozen asset with frozenAddress {frozenAddress} signature {signature} assetType {assetType} in blockChain not exist or expired',
    NOT_ENOUGH_ISSUE_ENTITY_TIMES: 'Not enough issue entity times, entityFactory {entityFactory}',
    NOT_BEGIN_RESOLVE_YET: 'Promise is not begin to resolve yet, promiseId {promiseId}',
    CERTIFICATE_IS_NOT_EXIST: 'Certificate is not exist, certificateId {certificateId}',
    CERTIFICATE_IS_ALREADY_EXIST:
      'Certificate is already exist, certificateId {certificateId}, errorId {errorId}',
    CAN_NOT_DESTROY_CERTIFICATE:
      'Can not destroy certificate, certificateId {certificateId}, reason {reason}',
    ACCOUNT_NOT_CERTIFICATE_POSSESSOR:
      'Account with address {address} not certificate {certificateId} possessor, errorId {errorId}',
    CERTIFICATE_NOT_FROZEN: 'Certificate not frozen, certificateId {certificateId}',
    CERTIFICATE_ALREADY_FROZEN: 'Certificate already frozen, certificateId {certificateId}',
    CERTIFICATE_ALREADY_DESTROY: 'Certificate already destroy, certificateId {certificateId}',
  },
  // Blocks
  '12': {
    BLOCK_SIGN_SIGNATURE_IS_REQUIRED:
      'Block signSignature is required, signature {signature} generatorAddress {generatorAddress} height {height}',
    BLOCK_GENERATOR_SECOND_PUBLICKEY_ALREADY_CHANGE:
      'Block generator second secret have already change, signature {signature} generatorAddress {generatorAddress} height {height}',
    BLOCK_SHOULD_NOT_HAVE_GENERATOR_SECOND_PUBLICKEY:
      'Block should not have generatorSecondPublicKey, signature {signature} generatorAddress {generatorAddress} height {height}',
    BLOCK_SHOULD_NOT_HAVE_SIGN_SIGNATURE:
      'Block should not have signSignature, signature {signature} generatorAddress {generatorAddress} height {height}',
    OUT_OF_RANGE: '{variable} out of range',
    FAILED_TO_FIND_NEAREST_SAME_BLOCK_IN_ONE_ROUND:
      'Failed to find nearest same block in one round, should not happen',
    GENESIS_BLOCK_NOT_MATCH:
      "GenesisBlock not match, the signature of genesisBlock and synchronized peer's genesisBlock's signature not equal",
    FAILED_TO_GET_BLOCKS_BY_RANGE: 'Falied to get blocks by range({minHeight}~{maxHeight})',
  },
  // Peer channel
  '22': {
    INVALID_PARAMS: 'Invalid params: {params}',
    INVALID_PARAMS_FIELD: 'Invalid params field: {field}',
    GENESIS_BLOCK_MAYBE_NO_EQUAL: 'GenesisBlock maybe no equal',
    INVALID_QUERYBLOCKARG_QUERY_PARAMS: 'Invalid QueryBlockArg query params, no query conditions',
    QUERY_BLOCK_FROM_PEER_TIMEOUT: 'QueryBlock ({query}) from peer({peerId}) timeout',
    REQID_REUSE: 'ReqId reuse',
    CHAINCHANNEL_CLOSED: 'chainChannel closed',
    REFUSE_RESPONSE_QUERY_TRANSACTION: 'Refuse response query transaction',
    REFUSE_RESPONSE_INDEX_TRANSACTION: 'Refuse response index transaction',
    REFUSE_RESPONSE_DOWNLOAD_TRANSACTION: 'Refuse response download transaction',
    REFUSE_RESPONSE_BROADCAST_TRANSACTION: 'Refuse response broadcast transaction',
    REFUSE_RESPONSE_QUERY_BLOCK: 'Refuse response query block',
    REFUSE_RESPONSE_BROADCAST_BLOCK: 'Refuse response broadcast block',
    MESSAGE_TYPE_ERROR: 'Message type error',
    ONMESSAGE_GET_INVALID_REQ_ID: 'OnMessage get invalid req_id: {req_id}',
    REQUEST_LIMIT: 'Request limit',
    INVALID_MESSAGE_CMD: 'Invalid message cmd',
    CHAINCHANNEL_TIMEOUT: 'ChainChannel Timeout, cmd {cmd}',
    TASK_ABORT: 'Task {task_id} abort because the free chainChannel size is zero',
    REFUSE_RESPONSE_OPEN_BLOB: 'Refuse response open blob',
    REFUSE_RESPONSE_READ_BLOB: 'Refuse response read blob',
    REFUSE_RESPONSE_CLOSE_BLOB: 'Refuse response close blob',
  },
  // Blobs
  '23': {
    BLOB_ALGORITHM_IS_INVALID: 'blob({hash}) algorithm({algorithm}) is invalid',
    FAIL_TO_DOWNLOAD_BLOB: 'Fail to download blob({hash}) size({size})',
  },
} as const;

/** Errors of one generation only. An entry with the code of a general one replaces it. */
export const ownErrorTemplates = {
  homeChain: {
    GENESIS_GENERATOR_NOT_ENOUGH: [
      '001-00035',
      'Genesis generator not enough, at least {expected}, actual {actual}',
    ],
    REGISTER_GENERATOR_QUOTA_FULL: ['001-11057', 'The register generator quota is full in round {round}'],
    GENERATOR_CAN_NOT_MIGRATE_ASSET: ['001-11058', 'Generator can not migrate asset'],
  },
  dunmore: {
    CAN_NOT_DESTORY_ENTITY: ['001-11051', 'Can not destory entityId {entityId}, reason {reason}'],
    ENTITY_ALREADY_DESTORY: ['001-11052', 'Entity already destory, entityId {entityId}'],
    OPEN_BLOB_NOT_FOUND: ['001-23003', 'Open blob({hash}) not found'],
    OPEN_BLOB_INVALID_HASH: ['001-23004', 'Open blob({hash}) hash is invalid'],
    READ_BLOB_INVALID_DESCRIPTOR: ['001-23005', 'Read blob descriptor({descriptor}) is invalid'],
    CLOSE_BLOB_INVALID_DESCRIPTOR: ['001-23006', 'Close blob descriptor({descriptor}) is invalid'],
    REFUSE_REQUEST_BLOB_STORAGE: ['001-23007', 'Refuse request blob storage size({size})'],
    FAIL_TO_STORE_BLOB_CHUNK: ['001-23008', 'Fail to store blob({pointer}) chunk({index})'],
    FAIL_TO_GENERATE_BLOB: ['001-23009', 'Fail to generate blob({pointer})'],
    FAIL_TO_CHANGE_BLOB_STRATEGY: ['001-23010', 'Fail to change blob({hash}) strategy({strategy})'],
  },
} as const;
