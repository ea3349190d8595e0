import type { TransactionTypeKey } from '../../model/transactions/transaction-types';
import { migrate, register } from './sample-certificates';
import { dapp, coins, exchange, gold, type ExchangeKey } from './sample-exchanges';
import {
  chains,
  recipientId,
  senderId,
  sign,
  signature,
  type Chain,
  type create,
} from './sample-transactions';

const fraction = { numerator: '1', denominator: '2' };
const partners = { general: 'homeChain', homeChain: 'general', dunmore: 'homeChain' } as const;

/** Returns a valid transaction of each type that the chain has, as arguments for `create`. */
export async function goodTransactions(chain: Chain): Promise<Parameters<typeof create>[]> {
  const { transactionHelper, config } = chains[chain].orvaneCore;
  const source = { sourceChainName: config.chainName, sourceChainMagic: config.magic };
  const asset = { ...source, assetType: 'COIN', amount: '5' };
  const any = { ...asset, parentAssetType: 5 };
  const dappAsset = { ...source, dappid: 'ABCDEFG8', type: 0, purchaseAsset: '100' };
  const name = { ...source, name: `shop.${config.chainName}` };
  const factory = {
    ...source,
    factoryId: 'forge',
    entityPrealnum: '1000',
    entityFrozenAssetPrealnum: '5',
    purchaseAssetPrealnum: '7',
  };
  const ofFactory = { ...source, entityFactoryPossessor: recipientId, entityFactory: factory };
  const entity = { entityId: 'forge_one', taxAssetPrealnum: '0' };
  const gift = { cipherPublicKeys: [], totalGrabableTimes: 1, giftDistributionRule: 0 };
  const grab = { blockSignature: signature, transactionSignature: signature, amount: '1' };
  const trustAsset = { ...asset, trustees: [senderId, recipientId], numberOfSignFor: 2 };
  const stake = { ...source, assetType: 'COIN', stakeId: 'my_stake', assetPrealnum: '500' };
  const certificate = { ...source, certificateId: 'diploma', type: 2 };
  const inputs = [
    { name: 'sum', keyPath: 'asset.transferAsset.amount', type: 1, format: 2, min: fraction, pattern: '9' },
    { name: 'memo', keyPath: 'fee', type: 3, format: 1, calc: '1', step: fraction },
  ];

  const transaction = await sign('TRANSFER_ASSET', asset, { chain });
  const partner = partners[chain];
  const leaving = { ...(await migrate(chain, partner)), toAuthSignature: '' };
  const exchanging = (key: ExchangeKey, offered = coins) => {
    const [, record, changes] = exchange(key, offered, gold, {}, { chain });
    return [record, changes] as const;
  };

  const alone = { recipientId: undefined };
  const rows: Record<TransactionTypeKey, readonly [record?: object, changes?: object]> = {
    SIGNATURE: [{ publicKey: '0b'.repeat(32) }, alone],
    DELEGATE: [undefined, alone],
    ACCEPT_VOTE: [undefined, alone],
    REJECT_VOTE: [undefined, alone],
    VOTE: [{ equity: '5' }],
    USERNAME: [{ alias: 'a_1' }, alone],
    DAPP: [dappAsset],
    DAPP_PURCHASING: [{ dappAsset }],
    MARK: [{ content: 'x', action: 'x', dapp: dappAsset }, { dappid: 'ABCDEFG8' }],
    ISSUE_ASSET: [{ ...source, assetType: 'COIN', expectedIssuedAssets: '9' }],
    INCREASE_ASSET: [
      { ...source, assetType: 'COIN', increasedAssetPrealnum: '70', frozenMainAssetPrealnum: '0' },
    ],
    TRANSFER_ASSET: [asset],
    DESTROY_ASSET: [asset],
    TRANSFER_ANY: [any],
    GIFT_ASSET: [
      { ...asset, ...gift },
      { ...alone, fee: '9999999' },
    ],
    GRAB_ASSET: [{ ...grab, giftAsset: { ...asset, ...gift } }],
    GIFT_ANY: [
      { ...any, ...gift },
      { ...alone, fee: '9999999' },
    ],
    GRAB_ANY: [{ ...grab, giftAny: { ...any, ...gift } }],
    TRUST_ASSET: [trustAsset],
    SIGN_FOR_ASSET: [
      {
        transactionSignature: signature,
        trustSenderId: senderId,
        trustRecipientId: recipientId,
        trustAsset,
      },
    ],
    STAKE_ASSET: [{ ...stake, beginUnstakeHeight: 9 }, alone],
    UNSTAKE_ASSET: [stake, alone],
    LOCATION_NAME: [{ ...name, operationType: 0 }],
    SET_LNS_MANAGER: [name],
    SET_LNS_RECORD_VALUE: [
      { ...name, operationType: 0, addRecord: { recordType: 7, recordValue: 'https://example.com' } },
      alone,
    ],
    ISSUE_ENTITY_FACTORY: [factory],
    ISSUE_ENTITY_FACTORY_V1: [factory],
    ISSUE_ENTITY: [{ ...ofFactory, ...entity }],
    ISSUE_ENTITY_MULTI: [{ ...ofFactory, entityStructList: [{ ...entity, entityId: 'm_forge_one' }] }],
    DESTROY_ENTITY: [
      { ...ofFactory, ...entity, entityFactoryApplicant: senderId, transactionSignature: signature },
    ],
    ISSUE_CERTIFICATE: [certificate],
    DESTROY_CERTIFICATE: [certificate],
    TO_EXCHANGE_ASSET: exchanging('TO_EXCHANGE_ASSET'),
    BE_EXCHANGE_ASSET: exchanging('BE_EXCHANGE_ASSET'),
    TO_EXCHANGE_SPECIAL_ASSET: exchanging('TO_EXCHANGE_SPECIAL_ASSET', dapp),
    BE_EXCHANGE_SPECIAL_ASSET: exchanging('BE_EXCHANGE_SPECIAL_ASSET', dapp),
    TO_EXCHANGE_ANY: exchanging('TO_EXCHANGE_ANY'),
    BE_EXCHANGE_ANY: exchanging('BE_EXCHANGE_ANY'),
    TO_EXCHANGE_ANY_MULTI: exchanging('TO_EXCHANGE_ANY_MULTI'),
    BE_EXCHANGE_ANY_MULTI: exchanging('BE_EXCHANGE_ANY_MULTI'),
    TO_EXCHANGE_ANY_MULTI_ALL: exchanging('TO_EXCHANGE_ANY_MULTI_ALL'),
    BE_EXCHANGE_ANY_MULTI_ALL: exchanging('BE_EXCHANGE_ANY_MULTI_ALL'),
    CUSTOM: [{ poll: 'x' }],
    MULTIPLE: [{ transactions: [transaction.toJSON()] }, alone],
    PROMISE: [{ transaction: transaction.toJSON() }],
    PROMISE_RESOLVE: [
      { promiseId: signature, transaction: chain === 'homeChain' ? transaction.toJSON() : undefined },
    ],
    MACRO: [{ inputs, template: transaction.toJSON() }, alone],
    MACRO_CALL: [{ macroId: signature, inputs: { sum: '7' } }, alone],
    EMIGRATE_ASSET: [
      { migrateCertificate: JSON.stringify(leaving) },
      { toMagic: chains[partner].orvaneCore.config.magic },
    ],
    IMMIGRATE_ASSET: [
      { migrateCertificate: JSON.stringify(await migrate(partner, chain)) },
      { fromMagic: chains[partner].orvaneCore.config.magic },
    ],
    REGISTER_CHAIN: [{ genesisBlock: JSON.stringify(await register(chain)) }, alone],
  };
  const keys = (Object.keys(rows) as TransactionTypeKey[]).filter((key) => transactionHelper[key]);
  return keys.map((key) => [key, rows[key][0], { chain, ...rows[key][1] }]);
}
