import {
  addFractions,
  divideFractions,
  expandExponent,
  multiplyFractions,
  parseDecimal,
  reduceFraction,
  subtractFractions,
  type ExactFraction,
} from '#toolkit/exact-numbers';
import { BigFraction } from './big-fraction';
import { customOperators } from './custom-operators';
import { ExpressionParser, type ExpressionNode } from './expression-tree';

export type ExpressionScope = Readonly<Record<string, string | number>>;

/**
 * Evaluates formulas such as "(amount + 5) * 0.03". They come from strangers, so they are never run as code.
 * Intermediate values are exact, except for a host's own operators; a calculated result has at most 8 decimals.
 */
export class ExpressionEvaluator {
  /** Undefined before parsing, null for an empty formula. */
  node?: ExpressionNode | null;

  constructor(readonly input: string) {}

  /** @param scope the values of the formula's variables. */
  static evaluate(input: string, scope?: ExpressionScope): string {
    return new ExpressionEvaluator(input).compile()(scope);
  }

  /** Parses the formula once. The returned function evaluates it for any scope. */
  compile(): (scope?: ExpressionScope) => string {
    const { node } = this;
    const tree = node === undefined ? this.parse() : node;
    return (scope = {}) => (tree ? evaluateExpressionNode(tree, scope) : '0');
  }

  parse(): ExpressionNode | null {
    return (this.node = new ExpressionParser(this.input).parse() ?? null);
  }
}

export function evaluateExpressionNode(node: ExpressionNode, scope: ExpressionScope): string {
  return ownText(node, scope) ?? toText(valueOf(node, scope));
}

/**
 * Returns the text of a single number or variable, perhaps with signs. Returns undefined if the node needs a
 * calculation.
 */
function ownText(node: ExpressionNode, scope: ExpressionScope): string | undefined {
  if (node.type === 'Expression') return ownText(node.expression, scope);
  if (node.type === 'NumericLiteral') return node.value;
  if (node.type === 'Identifier' && Object.hasOwn(scope, node.name)) return String(scope[node.name]);
  const text = node.type === 'UnaryExpression' ? ownText(node.argument, scope) : undefined;
  if (text === undefined || node.type !== 'UnaryExpression') return undefined;
  if (node.operator === '-') return negated(text);
  return node.operator === '+' ? text : undefined;
}

/**
 * Changes the sign in the text itself, because a calculated result would be rounded to 8 decimals. Writes out exponents,
 * except those of numbers below a millionth.
 */
function negated(text: string): string {
  if (toValue(text).numerator === 0n) return '0';
  const digits = Math.abs(Number(text)) < 1e-6 ? text : expandExponent(text);
  return digits.startsWith('-') ? digits.slice(1) : `-${digits.replace('+', '')}`;
}

const operations: Readonly<Record<string, (left: ExactFraction, right: ExactFraction) => ExactFraction>> = {
  '+': addFractions,
  '-': subtractFractions,
  '*': multiplyFractions,
  '/': divideFractions,
};

function valueOf(node: ExpressionNode, scope: ExpressionScope): ExactFraction {
  switch (node.type) {
    case 'Expression':
      return valueOf(node.expression, scope);
    case 'NumericLiteral':
      return toValue(node.value);
    case 'Identifier':
      if (Object.hasOwn(scope, node.name)) return toValue(String(scope[node.name]));
      throw new Error(`The scope name \`${node.name}\` is not initialized`);
    case 'UnaryExpression': {
      const value = valueOf(node.argument, scope);
      if (node.operator === '+') return value;
      if (node.operator === '-') return { numerator: -value.numerator, denominator: value.denominator };
      return customValue(node.operator, true, [value]);
    }
    case 'BinaryExpression':
      return chainValue(node, scope);
  }
}

/** "a + b + c …" gives a tree as deep as the formula is long. A loop evaluates it without exhausting the stack. */
function chainValue(node: ExpressionNode, scope: ExpressionScope): ExactFraction {
  const chain = [];
  let first = node;
  for (; first.type === 'BinaryExpression'; first = first.left) chain.push(first);
  let value = valueOf(first, scope);
  for (const { operator, right } of chain.reverse()) {
    const operand = valueOf(right, scope);
    value = Object.hasOwn(operations, operator)
      ? bounded(operations[operator](value, operand))
      : customValue(operator, false, [value, operand]);
  }
  return value;
}

function customValue(operator: string, isPrefix: boolean, operands: readonly ExactFraction[]): ExactFraction {
  const custom = customOperators.find(({ value, isPrefix: kind }) => value === operator && kind === isPrefix);
  if (!custom) throw new Error(`Unexpected ${isPrefix ? 'unary' : 'binary'} operator: ${operator}`);
  return toValue(custom.calc(...operands.map(toText)));
}

/** More than any amount needs. Without a limit, a short formula could take hours. */
const MOST_DIGITS = 200;
const LIMIT = 10n ** BigInt(MOST_DIGITS);
const TOO_LARGE = `A number in the formula has more than ${MOST_DIGITS} digits`;

function toValue(text: string): ExactFraction {
  if (text.length > MOST_DIGITS) throw new RangeError(TOO_LARGE);
  return bounded(parseDecimal(expandExponent(text)));
}

function toText({ numerator, denominator }: ExactFraction): string {
  return new BigFraction(numerator, denominator).toString();
}

function bounded(value: ExactFraction): ExactFraction {
  if (value.denominator === 0n) throw new RangeError('Division by zero');
  const { numerator, denominator } = reduceFraction(value);
  if (numerator >= LIMIT || numerator <= -LIMIT || denominator >= LIMIT) throw new RangeError(TOO_LARGE);
  return { numerator, denominator };
}
