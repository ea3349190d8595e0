const octet = '(?:25[0-5]|2[0-4][0-9]|1[0-9][0-9]|[1-9]?[0-9])';
const v4 = `${octet}(?:\\.${octet}){3}`;
const v6seg = '[0-9a-fA-F]{1,4}';

/** One alternative for each number of groups before "::". The first two also match addresses without "::". */
const v6 = `(?:${[
  `(?:${v6seg}:){7}(?:${v6seg}|:)`,
  `(?:${v6seg}:){6}(?:${v4}|:${v6seg}|:)`,
  ...[5, 4, 3, 2, 1].map((groups) => `(?:${v6seg}:){${groups}}${afterGap(groups)}`),
  `:${afterGap(0)}`,
].join('|')})(?:%[0-9a-zA-Z]+)?`;

function afterGap(groups: number): string {
  return `(?:(?::${v6seg}){0,${5 - groups}}:${v4}|(?::${v6seg}){1,${7 - groups}}|:)`;
}

const wholeV4 = new RegExp(`^${v4}$`);
const wholeV6 = new RegExp(`^${v6}$`);

/** Recognises IP addresses, and converts IPv4 addresses to numbers and back. */
export const ipHelper = {
  v4,
  v6seg,
  v6,
  isIp: (text: unknown): boolean => ipHelper.isIpV4(text) || ipHelper.isIpV6(text),
  isIpV4: (text: unknown): boolean => typeof text === 'string' && wholeV4.test(text),
  isIpV6: (text: unknown): boolean => typeof text === 'string' && wholeV6.test(text),
  ipv4ToUint32: (text: string): number => text.split('.').reduce((sum, part) => sum * 256 + Number(part), 0),
  uint32ToIpv4: (value: number): string => [24, 16, 8, 0].map((bits) => (value >>> bits) & 255).join('.'),
};
