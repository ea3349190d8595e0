import '../../node';
import type { MigrateChainBaseConfig } from '../../certificates/migrate-certificate';
import type { MigrateCertificate } from '../../certificates/migrate-fields';
import type { RegisterChainCertificate } from '../../certificates/register-chain-certificate';
import { chains, generatorSecret, recipientId, type Chain } from './sample-transactions';

export function baseConfigOf(chain: Chain): MigrateChainBaseConfig {
  const { magic, chainName, signature, generatorPublicKey } = chains[chain].orvaneCore.config;
  return { magic, chainName, genesisBlockSignature: signature, generatorPublicKey, genesisDelegates: [] };
}

/** Creates a certificate for 500 units of an asset, signed by the sender and an authority of each chain. */
export async function migrate(
  from: Chain,
  to: Chain,
  { paySecret = '', assetInfo = { parentAssetType: 5, assetType: 'COIN' } } = {},
): Promise<MigrateCertificate> {
  const { migrateCertificateHelper: helper } = chains[from].orvaneCore;
  const migrateCertificate = await helper.generateMigrateCertificate({
    senderSecret: 'sender',
    senderSecondSecret: paySecret,
    recipientId,
    toChainInfo: baseConfigOf(to),
    assetInfo,
    assetPrealnum: '500',
  });
  const authority = { authSecret: generatorSecret, authSecondSecret: paySecret, migrateCertificate };
  await helper.fromAuthSignMigrateCertificate(authority);
  return chains[to].orvaneCore.migrateCertificateHelper.toAuthSignMigrateCertificate(authority);
}

/** @param info replaces fields of the new chain's description. */
export function register(
  chain: Chain,
  info: object = {},
  options: { readonly generatorSecondSecret?: string; readonly timestamp?: number } = {},
): Promise<RegisterChainCertificate> {
  const genesisBlockInfo = {
    magic: 'NEW01',
    chainName: 'newchain',
    assetType: 'NEW',
    bnid: 'b',
    delegates: 1,
    genesisDelegates: [{ address: recipientId }],
    ...info,
  };
  const { registerChainCertificateHelper: helper } = chains[chain].orvaneCore;
  return helper.generateRegisterChainCertificate({ generatorSecret, genesisBlockInfo, ...options });
}
