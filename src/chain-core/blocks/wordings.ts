import type { Generation } from '#chain-core/model/generation';

/** Two values that should be equal, and where each comes from. Fills the placeholders of a refusal's text. */
export interface Mismatch {
  readonly to_compare_prop: string;
  readonly be_compare_prop: string;
  readonly to_target: string;
  readonly be_target: string;
}

/**
 * Texts of refusals. Replay and logic verifier have different ones. Keep them, because peers and hosts may recognise a
 * refusal by its text.
 */
export interface Wording {
  previous(given: string, stored: string, height: number): Mismatch;
  /** Separates values from words in the text about a wrong forger. */
  readonly blank: '' | ' ';
  roundHash(given: string, computed: string): Mismatch;
  nextRoundLength(given: number, computed: number): readonly [to: string, be: string];
  readonly nextRoundTarget: 'block remark' | 'block asset';
}

export function mismatch(to: string, be: string, toTarget = 'block', beTarget = 'calculate'): Mismatch {
  return { to_compare_prop: to, be_compare_prop: be, to_target: toTarget, be_target: beTarget };
}

export function replayWording({ delegates }: Generation): Wording {
  const list = delegates ? 'nextRoundDelegates' : 'nextRoundGenerators';
  const hash = delegates ? 'remark hash' : 'chainOnChainHash';
  return {
    previous: (given, stored) =>
      mismatch(
        `previousBlockSignature ${given}`,
        `blockSignature ${stored}`,
        'block',
        'blockChain lastBlock',
      ),
    blank: ' ',
    roundHash: (given, computed) => mismatch(`${hash} ${given}`, `${hash} ${computed}`),
    nextRoundLength: (given, computed) => [`${list} length ${given}`, `${list} length ${computed}`],
    nextRoundTarget: 'block remark',
  };
}

export function verifierWording({ name, delegates }: Generation): Wording {
  const forgers = delegates ? 'delegates' : 'generators';
  return {
    previous: (given, stored, height) =>
      mismatch(
        `previousBlockSignature: ${given}`,
        `__signature: ${stored}`,
        `block ${height}`,
        `lastBlock ${height - 1}`,
      ),
    blank: '',
    roundHash: (given, computed) => mismatch(`hashString ${computed}`, `hash ${given}`),
    nextRoundLength: (given, computed) => [`${forgers} length ${computed}`, `${forgers} length ${given}`],
    nextRoundTarget: name === 'dunmore' ? 'block remark' : 'block asset',
  };
}
