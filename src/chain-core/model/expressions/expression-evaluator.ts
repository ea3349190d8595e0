import {
  addFractions,
  divideFractions,
  expandExponent,
  multiplyFractions,
  parseDecimal,
  reduceFraction,
  subtractFractions,
  toPrecisionText,
  type ExactFraction,
} from '#toolkit/exact-numbers';

type Operation = (left: ExactFraction, right: ExactFraction) => ExactFraction;

/** What binds more tightly stands later. Operations of one row group to the left. */
const operations: readonly ReadonlyMap<string, Operation>[] = [
  new Map([
    ['+', addFractions],
    ['-', subtractFractions],
  ]),
  new Map([
    ['*', multiplyFractions],
    ['/', divideFractions],
  ]),
];

/** A number, a name, or any other character. */
const TOKEN =
  /(?<number>(?:\d+(?:_\d+)*\.?(?:\d+(?:_\d+)*)?|\.\d+(?:_\d+)*)(?:e[+-]?\d+)?)|(?<name>[\p{L}_$][\p{L}\p{N}_$]*)|\S/giu;

/** No amount needs as many, and a short formula could otherwise keep its reader busy for hours. */
const MOST_DIGITS = 200;
const LIMIT = 10n ** BigInt(MOST_DIGITS);
const TOO_LARGE = `A number in the formula has more than ${MOST_DIGITS} digits`;

/**
 * Works out formulas that are stated as texts: "(amount + 5) * 0.03". They come from strangers, so they are never run
 * as code. Numbers are exact on the way, and the result has at most 8 decimals.
 */
export class ExpressionEvaluator {
  /** @param scope the values of the names. Without any text, the result is 0. */
  static evaluate(input: string, scope: Readonly<Record<string, string>> = {}): string {
    return new ExpressionEvaluator(input, scope).evaluate();
  }

  private readonly tokens = [...this.input.matchAll(TOKEN)];
  private at = 0;

  private constructor(
    private readonly input: string,
    private readonly scope: Readonly<Record<string, string>>,
  ) {}

  private evaluate(): string {
    if (!this.tokens.length) return '0';
    const value = this.read();
    return this.at < this.tokens.length ? this.refuse() : toPrecisionText(value, 8);
  }

  private get token(): string | undefined {
    return this.tokens[this.at]?.[0];
  }

  private read(row = 0): ExactFraction {
    if (row === operations.length) return this.readValue();
    let value = this.read(row + 1);
    for (let calc; (calc = operations[row].get(this.token!));) {
      this.at += 1;
      value = bounded(calc(value, this.read(row + 1)));
    }
    return value;
  }

  private readValue(): ExactFraction {
    const { token } = this;
    const { number, name } = this.tokens[this.at]?.groups ?? {};
    if (!number && !name && !['+', '-', '('].includes(token!)) this.refuse();
    this.at += 1;
    if (number) return toValue(number.replaceAll('_', ''));
    if (name) return toValue(this.valueOf(name));
    if (token === '-') return subtractFractions(toValue('0'), this.readValue());
    if (token === '+') return this.readValue();
    const inner = this.read();
    if (this.token !== ')') this.refuse();
    this.at += 1;
    return inner;
  }

  private valueOf(name: string): string {
    if (Object.hasOwn(this.scope, name)) return this.scope[name];
    throw new Error(`The scope name \`${name}\` is not initialized`);
  }

  private refuse(): never {
    const token = this.tokens[this.at];
    throw new SyntaxError(
      token ? `Unexpected token ${token[0]} at position ${token.index}` : 'Unexpected end of input',
    );
  }
}

function toValue(text: string): ExactFraction {
  if (text.length > MOST_DIGITS) throw new RangeError(TOO_LARGE);
  return bounded(parseDecimal(expandExponent(text)));
}

function bounded(value: ExactFraction): ExactFraction {
  if (value.denominator === 0n) throw new RangeError('Division by zero');
  const { numerator, denominator } = reduceFraction(value);
  if (numerator >= LIMIT || numerator <= -LIMIT || denominator >= LIMIT) throw new RangeError(TOO_LARGE);
  return { numerator, denominator };
}
