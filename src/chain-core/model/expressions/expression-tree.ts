/*
 * Turns the text of a formula into a tree, or throws a SyntaxError. The parser holds one token
 * that is read but not yet used; `next` hands it over and reads the following one. `readOperation`
 * and `readOperand` call each other, and the precedence passed down decides which operator gets an
 * operand. Whether "+" is a sign or an operator is settled when the token is read, from the token
 * before it. The position only moves forward, so a parser serves for one call of `parse`.
 */
import { customOperators } from './custom-operators';

/** A formula as a tree. `start` and `end` are offsets in its text; `end` is the offset after the last character. */
export type ExpressionNode = { readonly start: number; readonly end: number } & (
  | { readonly type: 'Expression'; readonly expression: ExpressionNode }
  | {
      readonly type: 'BinaryExpression';
      readonly left: ExpressionNode;
      readonly operator: string;
      readonly right: ExpressionNode;
    }
  | {
      readonly type: 'UnaryExpression';
      readonly operator: string;
      readonly prefix: true;
      readonly argument: ExpressionNode;
    }
  | { readonly type: 'NumericLiteral'; readonly rawValue: string; readonly value: string }
  | { readonly type: 'Identifier'; readonly name: string }
);

interface Token {
  readonly kind: 'number' | 'name' | 'binary' | 'prefix' | 'bracket' | 'end';
  readonly text: string;
  readonly start: number;
  readonly end: number;
  readonly precedence: number;
}

/**
 * Higher numbers bind more tightly: in "1 + 2 * 3", the "*" has 10 and takes the 2 from the "+",
 * which has 9. Custom operators are compared on the same scale.
 */
const BINARY: ReadonlyMap<string, number> = new Map([
  ['+', 9],
  ['-', 9],
  ['*', 10],
  ['/', 10],
]);
/**
 * Above "*", so "-a * b" is read as "(-a) * b".
 */
const SIGN_PRECEDENCE = 11;
/** All characters beyond ASCII, except spaces, count as letters: which are letters depends on the Unicode version. */
const NAME = /(?:[a-z_$]|[^\0-\x7f\s])(?:[\w$]|[^\0-\x7f\s])*/iy;

/** Limits how deep brackets and signs can be nested. Otherwise, the stack of each machine would set another limit. */
const MOST_NESTED = 200;

/** Parses one formula from left to right. */
export class ExpressionParser {
  private position = 0;
  /**
   * The end of the last token that was used, not of the one read ahead, so a node's `end` leaves
   * out what follows it.
   */
  private lastEnd = 0;
  /**
   * Brackets and signs that are open at the moment: "(a)+(b)" reaches 1, not 2.
   */
  private nested = 0;
  private token: Token;

  constructor(private readonly input: string) {
    this.token = this.read(true);
  }

  /** Returns undefined for an empty formula. */
  parse(): ExpressionNode | undefined {
    const { start, kind } = this.token;
    if (kind === 'end') return undefined;
    const expression = this.readOperation(-1);
    // Reading stops at the first token that is no binary operator. Without this check, "1 2" would
    // pass as 1.
    if (this.token.kind !== 'end') this.refuse();
    return { type: 'Expression', start, end: this.lastEnd, expression };
  }

  // Operations

  /** Reads all operators with a higher precedence than `least`. Operators of equal precedence group to the left. */
  private readOperation(least: number): ExpressionNode {
    const { start } = this.token;
    let left = this.readOperand(least);
    // "8 - 3 - 2" gives (8 - 3) - 2: the call for the right side gets 9 and leaves the second "-",
    // also 9, to this loop. With ">=", it would take it and give 8 - (3 - 2).
    while (this.token.kind === 'binary' && this.token.precedence > least) {
      const { text: operator, precedence } = this.next();
      const right = this.readOperation(precedence);
      left = { type: 'BinaryExpression', start, end: this.lastEnd, left, operator, right };
    }
    return left;
  }

  private readOperand(least: number): ExpressionNode {
    const { kind, text, start, end, precedence } = this.token;
    if (kind === 'number') {
      this.next();
      return { type: 'NumericLiteral', start, end, rawValue: text, value: text.replaceAll('_', '') };
    }
    if (kind === 'name') {
      this.next();
      return { type: 'Identifier', start, end, name: text };
    }
    // Equality is allowed here, so "--a" works: the second sign is read with the first one's
    // precedence, 11.
    const isSign = kind === 'prefix' && precedence >= least;
    if (!isSign && text !== '(') this.refuse();
    if (++this.nested > MOST_NESTED) throw new SyntaxError('The formula is nested too deeply');
    this.next();
    const inner = this.readOperation(isSign ? precedence : -1);
    this.nested--;
    if (isSign) {
      return {
        type: 'UnaryExpression',
        start,
        end: this.lastEnd,
        operator: text,
        prefix: true,
        argument: inner,
      };
    }
    if (this.token.text !== ')') this.refuse();
    this.next();
    return inner;
  }

  private refuse(): never {
    unexpected(this.token.text, this.token.start, this.input);
  }

  // Tokens

  private next(): Token {
    const { token } = this;
    this.lastEnd = token.end;
    // After an operand, "+" and "-" are operators, not signs.
    const isAfterOperand = token.kind === 'number' || token.kind === 'name' || token.text === ')';
    this.token = this.read(!isAfterOperand);
    return token;
  }

  private read(allowPrefix: boolean): Token {
    const { input } = this;
    while (/\s/.test(input.charAt(this.position))) this.position++;
    const start = this.position;
    // The text must be exactly what stands in the input, because its length moves the position. So
    // underscores in numbers stay here and are removed in `readOperand`.
    const take = (kind: Token['kind'], text: string, precedence = -1): Token => {
      this.position = start + text.length;
      return { kind, text, start, end: this.position, precedence };
    };
    const character = input.charAt(start);
    if (!character) return take('end', '');
    if (/[\d.]/.test(character)) return take('number', readNumber(input, start));
    // Tried before brackets, signs and names. The first match in the list wins, so an operator
    // must come before any shorter one that it starts with.
    const custom = customOperators.find(({ value }) => input.startsWith(value, start));
    if (custom) return take(custom.isPrefix ? 'prefix' : 'binary', custom.value, custom.precedence);
    if (character === '(' || character === ')') return take('bracket', character);
    if (allowPrefix && (character === '+' || character === '-'))
      return take('prefix', character, SIGN_PRECEDENCE);
    if (BINARY.has(character)) return take('binary', character, BINARY.get(character));
    // The expression is sticky and shared, so it matches exactly at `lastIndex`, which must be set
    // before each use.
    NAME.lastIndex = start;
    const [name] = NAME.exec(input) ?? [];
    return name ? take('name', name) : unexpected(character, start, input);
  }
}

/** "1_000", "1.5e-3", ".5" and "5." are numbers. */
function readNumber(input: string, start: number): string {
  let [needsDigit, hasDigit, hasExponent, mayHavePoint, mayHaveUnderscore] = [
    false,
    false,
    false,
    true,
    false,
  ];
  for (let position = start; ; position++) {
    const character = input.charAt(position);
    const check = (isFine: boolean) => isFine || unexpected(character, position, input);
    if (/\d/.test(character)) {
      needsDigit = false;
      hasDigit = true;
      mayHaveUnderscore = true;
    } else if (needsDigit) {
      // "1e" reports the "e" at position 1, the last character read, because nothing follows it.
      const last = character ? position : position - 1;
      unexpected(input.charAt(last), last, input);
    } else if (/e/i.test(character)) {
      check(hasDigit && !hasExponent);
      hasExponent = true;
      mayHavePoint = false;
      needsDigit = true;
      // Steps over the sign of an exponent, so that in "1.5e-3" the loop goes on at the "3".
      if (/[+-]/.test(input.charAt(position + 1))) position++;
    } else if (character === '.') {
      check(mayHavePoint);
      mayHavePoint = false;
      needsDigit = position === start;
    } else if (character === '_') {
      check(mayHaveUnderscore);
      mayHaveUnderscore = false;
      needsDigit = true;
    } else return input.slice(start, position);
  }
}

function unexpected(text: string, position: number, input: string): never {
  throw new SyntaxError(
    position < input.length ? `Unexpected token ${text} at position ${position}` : 'Unexpected end of input',
  );
}
