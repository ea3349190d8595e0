/** What other apps ask for, by the end of their requests' paths. */
export enum WALLET_AUTHORIZE_PATH {
  getAddress = '/wallet/authorize/address',
  signature = '/wallet/authorize/signature',
}
