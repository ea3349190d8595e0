/** The requests of other apps, by the end of their paths. */
export enum WALLET_AUTHORIZE_PATH {
  getAddress = '/wallet/authorize/address',
  signature = '/wallet/authorize/signature',
}
