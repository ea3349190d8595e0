/** The languages of the texts that an iPhone shows when it asks the user for a permission. */
export const LANGUAGES = ['en', 'zh-Hans', 'zh-Hant'] as const;

/**
 * `satisfies` makes the type check fail if a text lacks one of the languages, yet keeps the exact
 * keys. A plain type annotation would widen them to `string`.
 */
export const reasons = {
  NSCameraUsageDescription: {
    en: 'The camera scans the QR codes of addresses and payments.',
    'zh-Hans': '使用相机扫描地址和付款的二维码。',
    'zh-Hant': '使用相機掃描地址和付款的二維碼。',
  },
  NSFaceIDUsageDescription: {
    en: 'Face ID opens your wallet in place of its password.',
    'zh-Hans': '使用面容 ID 代替密码打开钱包。',
    'zh-Hant': '使用 Face ID 代替密碼開啟錢包。',
  },
  NSPhotoLibraryUsageDescription: {
    en: 'You can choose a photo with a QR code to scan it.',
    'zh-Hans': '从照片中选择二维码进行识别。',
    'zh-Hant': '從照片中選擇二維碼進行識別。',
  },
  NSPhotoLibraryAddUsageDescription: {
    en: 'The picture of your address is saved to your photos.',
    'zh-Hans': '将您的收款地址图片保存到照片。',
    'zh-Hant': '將您的收款地址圖片儲存到照片。',
  },
} satisfies Record<string, Record<(typeof LANGUAGES)[number], string>>;

/**
 * Follows the keys above, so a new reason needs no second entry here, and a misspelt one is a type
 * error where this type is used.
 */
export type Reason = keyof typeof reasons;
