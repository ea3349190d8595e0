/*
 * Lets a payer turn ZUSK on an internal chain into a coin on the chain that the payment's remark
 * names, within a minimum and a maximum and at a ratio and fee taken from the settings. The route
 * passes the signed transaction to the order desk together with `agree`, which either throws or
 * returns the payout and the terms for the order. The config route reads the same settings, so the
 * wallet is shown the values that `agree` applies.
 */
import { ExternalChainName, InternalChainName } from '#chains/vocabulary/chain-names';
import { toBaseUnits } from '#toolkit/exact-numbers';
import { demand, filled, get, post, read, record, type Route } from '../routes';
import { convert, demandRange, type Agreement, type OrderDesk } from './order-desk';
import type { PaymentSettings } from './payment-settings';
import { outdated } from './quotes';

const ZUSK = 'ZUSK';
const payingChains: readonly string[] = [
  InternalChainName.RAVELIN,
  InternalChainName.VIRELLE,
  InternalChainName.PELLOR,
];

/**
 * ZUSK on an internal chain becomes a token on an outside one. The payment's remark names the token and the recipient,
 * so that the payer's signature covers both.
 */
export function redemptionRoutes(desk: OrderDesk, settings: PaymentSettings): Route[] {
  const outside = Object.values(ExternalChainName).map((name) => desk.book.chain(name));

  // A payment without a signing time counts as signed at 0, so a settings change at 1000 or later
  // makes it outdated.
  const agree: Agreement = ({ chain, coin, transfer: { amount, remark = {}, signedAt = 0 } }) => {
    demand(payingChains.includes(chain.name) && coin.symbol === ZUSK, `${coin.symbol} is not redeemed here`);
    demandRange(amount, coin, settings.units('redemptionMinimum'), settings.units('redemptionMaximum'));
    // Transactions store whole seconds, so this one may have been signed after `signedAt`.
    if (signedAt + 1000 <= settings.changed) throw outdated();
    const { chainName, address, assetType } = read(remark, {
      chainName: filled,
      address: filled,
      assetType: filled,
    });
    const received = desk.payout(chainName, address, assetType);
    // Coins without a contract are refused here, and the asset list route leaves them out by the
    // same test.
    demand(received.coin.contract, `${assetType} is not paid out for ${ZUSK}`);
    const { redemptionRatio, redemptionFee } = settings.terms;
    // `convert` gives base units of the received coin, so the fee is brought to the same decimals
    // before it is subtracted. With 6 decimals, a gain of 5000000 and a fee of 2 leave 3000000; a
    // gain of 2000000 leaves 0 and is refused below.
    const gained = convert(amount, coin, settings.fraction('redemptionRatio'), received.coin);
    const left = gained - toBaseUnits(redemptionFee, received.coin.decimals);
    demand(left > 0n, 'The amount does not cover the redemption fee');
    return {
      payouts: [received.leg(left)],
      terms: { redemptionRatio, redemptionFee: settings.units('redemptionFee') },
    };
  };

  return [
    get('/payment/redemption/config', {}, () => ({
      min: settings.units('redemptionMinimum'),
      max: settings.units('redemptionMaximum'),
      fee: Object.fromEntries(outside.map(({ name }) => [name, settings.units('redemptionFee')])),
      redemptionRatio: settings.terms.redemptionRatio,
      redemptionAddress: [desk.book.chain(InternalChainName.RAVELIN).treasury],
      increaseInfo: {
        increaseStepDay: 30,
        startIncrease: { numerator: 98, denominator: 100 },
        increaseStepRate: 0.001,
      },
    })),
    get('/payment/redemption/assetTypeList', { walletChain: filled }, ({ walletChain }) =>
      desk.book
        .chain(walletChain)
        .coins.filter(({ contract }) => contract)
        .map(({ symbol: assetType, contract: contractAddress, decimals }) => ({
          contractAddress,
          assetType,
          decimals,
          icon: '',
        })),
    ),
    post('/payment/redemption', { fromTrJson: record }, async (args, context) => {
      await desk.accept('redemption', args, context, agree);
      return true;
    }),
    ...desk.routes(
      'redemption',
      { chain: 'internalChain', address: 'internalAddress' },
      { retryExternalOnChain: 'payoutFailed' },
    ),
  ];
}
