import { readFile } from 'node:fs/promises';
import { LarkspireChainBundleSetup, RavelinBundleSetup, type GenesisDocument } from '#chain-core/node';

// Signs a transfer of a chain's main asset, prints it, and checks the printed text:
//   MAIN_SECRET="…" PAY_SECRET="…" npx tsx tools/sign-transfer.ts src/assets/genesis/ravelin-RVDEH.json c… 100000000
// The secrets come from the environment, because other users can read a command's arguments.

const [path, recipientId, amount] = process.argv.slice(2);
const { MAIN_SECRET: mainSecret, PAY_SECRET: paySecret } = process.env;
if (!amount || !mainSecret) {
  throw new Error(
    'Usage: MAIN_SECRET=… [PAY_SECRET=…] sign-transfer.ts <genesis document> <recipient> <amount>',
  );
}

const genesis = JSON.parse(await readFile(path, 'utf8')) as GenesisDocument;
// Only home chains have `basicRewards`.
const isHomeChain = 'basicRewards' in genesis.asset.genesisAsset;
const core = await (isHomeChain ? RavelinBundleSetup : LarkspireChainBundleSetup)(genesis);

const transaction = await core.transactionController.createTransferTransactionJSON({
  secrets: { mainSecret, paySecret },
  transaction: { fee: 'AUTO', recipientId },
  assetInfo: { sourceChainMagic: core.getMagic(), assetType: core.getAssetType(), amount },
});
const text = JSON.stringify(transaction, null, 2);
console.log(text);

await core.orvaneCore.transaction.recombineTransaction(JSON.parse(text), { verify: true });
console.error('The signatures are valid.');
