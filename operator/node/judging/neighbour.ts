import type { AccountGetterHelper, KnownChain } from '#chain-core/host/host-modules';
import type { GenerationName } from '#chain-core/model/generation';
import { DEVELOPMENT_SECRET } from '../../../tools/genesis/settings';
import type { ChainNode } from '../chain-node';
import { fundedChain, type FundedChain } from '../testing/funded-chain';

/** Another chain, to and from which accounts can move. Before an account arrives, authorities of both chains sign. */
export class Neighbour {
  private constructor(
    readonly there: FundedChain<'alice' | 'dave'>,
    private readonly here: FundedChain<string>,
  ) {}

  static async of(here: FundedChain<string>): Promise<Neighbour> {
    return new Neighbour(await chainBeside(here.node.config.generation.name), here);
  }

  get magic(): string {
    return this.there.node.config.magic;
  }

  /** The record of the transaction that registers the other chain on this one. */
  async registration() {
    const { node, accounts } = this.there;
    const { magic, chainName, assetType, signature: genesisBlockSignature, bnid } = node.config;
    const { registerChainCertificateHelper: helper } = node.core;
    const genesisBlockInfo = {
      magic,
      chainName,
      assetType,
      bnid,
      genesisBlockSignature,
      delegates: 1,
      genesisDelegates: [{ address: accounts.genesis.address }],
    };
    const generatorSecret = DEVELOPMENT_SECRET;
    const made = await helper.generateRegisterChainCertificate({ generatorSecret, genesisBlockInfo });
    return { genesisBlock: helper.encode(made) };
  }

  /** Registers the other chain directly, because the home chain refuses transactions that register chains. */
  register({ core }: ChainNode = this.here.node): void {
    const { moduleMap } = core;
    const getter = moduleMap.get<AccountGetterHelper>('accountGetterHelper')!;
    const { node, accounts } = this.there;
    const { magic, chainName, signature, generatorPublicKey } = node.config;
    const known: KnownChain = {
      genesisBlock: {
        magic,
        chainName,
        genesisBlockSignature: signature,
        genesisAccount: { publicKey: generatorPublicKey },
        genesisDelegates: [{ address: accounts.genesis.address }],
      },
    };
    moduleMap.set('accountGetterHelper', {
      ...getter,
      getChain: (id: string) => (id === magic ? known : undefined),
    });
  }

  /**
   * @param senderSecret the secret of the account that leaves with the amount
   * @param parentAssetType the kind of thing that the certificate says is leaving, by default an asset
   */
  leaving(senderSecret: string, amount: bigint, parentAssetType?: number) {
    const secrets = { from: DEVELOPMENT_SECRET };
    return certificate(this.here, this.there, senderSecret, amount, secrets, parentAssetType);
  }

  /** @param from the secret of the other chain's authority, which signs the move */
  arriving(amount: bigint, from = DEVELOPMENT_SECRET) {
    return certificate(this.there, this.here, 'alice', amount, { from, to: DEVELOPMENT_SECRET });
  }
}

/** The neighbours by their generation. Each is made once, because it takes a moment and never changes. */
const made = new Map<GenerationName, Promise<FundedChain<'alice' | 'dave'>>>();

function chainBeside(generation: GenerationName) {
  const other = generation === 'homeChain' ? 'general' : 'homeChain';
  if (!made.has(other)) made.set(other, fundedChain(other, { names: ['alice', 'dave'] }));
  return made.get(other)!;
}

/** The record of the transaction with which an account moves from one chain to the other. */
async function certificate(
  from: FundedChain<string>,
  to: FundedChain<string>,
  senderSecret: string,
  amount: bigint,
  secrets: { readonly from: string; readonly to?: string },
  parentAssetType = 5,
) {
  const { magic, chainName, signature: genesisBlockSignature } = to.node.config;
  const { migrateCertificateHelper: helper } = from.node.core;
  const migrateCertificate = await helper.generateMigrateCertificate({
    senderSecret,
    recipientId: to.accounts['dave'].address,
    toChainInfo: { magic, chainName, genesisBlockSignature },
    assetInfo: { parentAssetType, assetType: from.node.config.assetType },
    assetPrealnum: String(amount),
  });
  await helper.fromAuthSignMigrateCertificate({ authSecret: secrets.from, migrateCertificate });
  if (secrets.to) {
    const { migrateCertificateHelper: receiving } = to.node.core;
    await receiving.toAuthSignMigrateCertificate({ authSecret: secrets.to, migrateCertificate });
  }
  return { migrateCertificate: JSON.stringify(migrateCertificate) };
}
