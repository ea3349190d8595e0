/** The coin symbols of the swap and liquidity-pool services. */
export enum VOREL_SWAP_COIN_NAME {
  ZUSK = 'ZUSK',
  OVT = 'OVT',
  CLQT = 'CLQT',
  CLQ = 'CLQ',
  QRV = 'QRV',
  WUX = 'WUX',
  YBD = 'YBD',
  HJN = 'HJN',
  CLQTEST = 'CLQTEST',
  DNM = 'DNM',
  PWZ = 'PWZ',
  VRLX = 'VRLX',
  XTP = 'XTP',
  DRUVQ = 'DRUVQ',
  RVLN = 'RVLN',
  PLYZ = 'PLYZ',
  DOT = 'DOT',
  USDT = 'USDT',
  USDC = 'USDC',
  ETH = 'ETH',
  BNB = 'BNB',
  TRX = 'TRX',
}

/** How far the operator is with paying out a referral reward. */
export enum WithdrawRecordState {
  REVIEW = 1,
  DONE = 2,
  FAIL = 3,
}
