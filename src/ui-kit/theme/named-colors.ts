/*
 * Holds one table from colour names to hex values, which the Tailwind plugin, `ColorService` and
 * the style sheet's test all read. Renaming an entry therefore also renames its classes and its
 * `--color-` variable. Entries of `chainColors` replace earlier ones of the same name, and entries
 * below the spread replace those of `chainColors`. Values need two digits for each channel,
 * because `ColorService` reads them in pairs: "#300b8ccc" with opacity 0.5 becomes rgba(48,11,140,
 * 0.5), without its own alpha.
 */
import { chainColors } from '#chains/vocabulary/chain-names';

/**
 * The colours that templates call by name. `npx tsx tools/theme.ts` writes them into the style sheet, which makes
 * the classes `bg-title`, `text-subtext`, `border-line` … of them.
 */
export const NAMED_COLORS = {
  white: '#ffffff',
  'white-15': '#ffffff26',
  black: '#000000',
  primary: '#33d383',
  'primary-2': '#33d383',
  'primary-3': '#33d383',
  'primary-4': '#33d383',
  secondary: '#20d401',
  third: '#f7931a',
  fourth: '#0fb864',
  warn: '#f0523f',
  error: '#f0523f',
  title: '#222222',
  text: '#7C7C7C',
  subtext: '#C1C1C1',
  line: '#E1E1E1',
  env: '#e7f9e7',
  'env-2': '#f1f3f1',

  ...chainColors,
  orvane: '#0ac2ea',

  'recharge-history-background': '#ecf3ff',
  'recharge-gradient-start': '#9482f9',
  'recharge-gradient-middle': '#6f46f9',
  'recharge-gradient-end': '#fefcff',
  'regular-gradient-start': '#b9a2f5',
  'regular-gradient-end': '#ac96f2',

  'invitation-gradient-start': '#fff9f3',
  'invitation-gradient-end': '#ac96f2',
  'invitation-talent-gradient-start': '#9dc1ff',
  'invitation-talent-gradient-end': '#1d36d8',
  'invitation-gradient-table-1': '#a33bff',
  'invitation-gradient-table-2': '#cf56ff',
  'invitation-shadow': '#cf92f7',
  'invitation-inner-shadow': '#6c98ff',

  'text-shadow': '#6446ee',
  'inner-shadow': '#d6c5ff',
  'outside-shadow': '#6949d0',
  'card-outside-shadow': '#1e0041',
  'card-ge': '#d6c5ff',
  'swap-label-color': '#2a1f33',
  'swap-label-text-color': '#aeb4ce',
  'swap-label-number-color': '#FFCBB7',

  'invite-background-color': '#fff6ed',
  'invite-reward-background-end': '#ceddff',
  'invite-text-color': '#3403c7',
  'invite-label-color': '#754c0c',
  'invite-error-color': '#EE2000',
  'invite-rank-one-color': '#c36830',
  'invite-rank-two-color': '#4969B2',
  'invite-rank-three-color': '#c25027',
  'invite-pink-background-start': '#ffd8f0',
  'invite-pink-background-end': '#ff7dd0',
  'invite-yellow-background-start': '#ffefba',
  'invite-yellow-background-end': '#ffcd78',
  'invite-button-bg-start': '#ff896f',
  'invite-button-bg-end': '#ff43aa',
  'invite-dialog-btn-start': '#ff8670',
  'invite-dialog-btn-end': '#ff44a8',
  'invite-dialog-shadow': '#300b8ccc',
  'invite-dialog-btn-text-end': '#ff43aa',

  'one-click-activetion-success-start': '#745bfc',
  'one-click-activetion-success-ent': '#1829f5',
} as const;

/**
 * Derived from the table, so the names are written only once; the keys that `chainColors` declares
 * belong to it too.
 */
export type NamedColor = keyof typeof NAMED_COLORS;
