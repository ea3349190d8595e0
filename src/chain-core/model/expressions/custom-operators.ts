/** An operator that a host adds to formulas. `calc` gets and returns decimal texts. */
export class CustomOperator {
  constructor(
    readonly value: string,
    /**
     * A higher precedence binds more tightly: "+" has 9, "*" has 10. Binary operators need one. A prefix can follow
     * another operator only if its precedence is at least as high.
     */
    readonly precedence: number | undefined,
    readonly calc: (...operands: string[]) => string,
    readonly isPrefix = false,
  ) {}
}

/**
 * The added operators for all formulas of this process. If several match, the first one wins. An operator "max" also
 * matches the beginning of "maxAmount", so formulas can't have such a variable.
 */
export const customOperators: CustomOperator[] = [];

const RESERVED: readonly string[] = ['(', ')', '*', '/', '+', '-', '_'];

export function addCustomOperator(operator: CustomOperator): void {
  validateCustomOperator(operator.value, operator.precedence);
  customOperators.push(operator);
}

export function validateCustomOperator(text: unknown, precedence?: unknown): void {
  if (typeof text !== 'string' || !text || /\s/.test(text))
    throw new Error('The custom operator should be a non-empty string');
  if (RESERVED.includes(text))
    throw new Error(`The custom operator cannot use reserved character, including: ${RESERVED.join(', ')}`);
  if (/^[\d.]/.test(text))
    throw new Error('The custom operator cannot start with a possible number, including: `.`, 0-9');
  if (text.startsWith('?')) throw new Error('The custom operator cannot start with `?`');
  if (precedence !== undefined && !(typeof precedence === 'number' && precedence >= 0))
    throw new Error('The precedence should be a number greater than 0');
}
