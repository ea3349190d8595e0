/*
 * Computes a number from a text formula with bigint arithmetic. The text comes from the chain's
 * genesis asset, is split at spaces into tokens and has its brackets separated from the values.
 * Two stacks, one for values and one for waiting operators, then reduce the tokens to one result.
 * The operation table decides which operators exist and how tightly they bind. Checking a formula
 * is a separate step that the calculation doesn't run; the calculation has its own refusals for
 * missing values, operands and operators.
 */
import { toBigInt, type IntegerLike } from '#toolkit/exact-numbers';
import { Injectable } from '#toolkit/module-store';
import type { ChainConfig } from '../config/chain-config';
import { ensure, refusal } from '../errors/refusals';

export enum TpowFormulaParam {
  ACCOUNT_PARTICIPATION = 'accountParticipation',
  ACCOUNT_POSSESS_MAIN_ASSETS = 'accountPossessMainAssets',
  ACCOUNT_NUMBER_OF_TRANSACTION_IN_BLOCK = 'accountNumberOfTransactionInBlock',
  BLOCK_HEIGHT = 'blockHeight',
}

export enum TpowFormulaOperator {
  ADD = '+',
  SUBTRACT = '-',
  MULTIPLY = '*',
  DIVIDE = '/',
  POWER = '**',
  MODULAR = '%',
}

export type TpowFormulaValues = Readonly<Partial<Record<TpowFormulaParam, IntegerLike>>>;

interface Operation {
  readonly priority: number;
  readonly calc: (left: bigint, right: bigint) => bigint;
}

/**
 * Bigint division drops the fraction, so 7 / 2 is 3. A zero divisor is replaced by 1n, because
 * bigints throw on it: 7 / 0 gives 7 and 7 % 0 gives 0. A negative exponent still throws a
 * RangeError.
 */
const operations: Readonly<Record<TpowFormulaOperator, Operation>> = {
  '+': { priority: 1, calc: (left, right) => left + right },
  '-': { priority: 1, calc: (left, right) => left - right },
  '*': { priority: 2, calc: (left, right) => left * right },
  '/': { priority: 2, calc: (left, right) => left / (right || 1n) },
  '%': { priority: 2, calc: (left, right) => left % (right || 1n) },
  '**': { priority: 3, calc: (left, right) => left ** right },
};

/**
 * Computes the difficulty with a formula from a chain's configuration: "( accountParticipation + 1 ) * 2". Spaces
 * separate the tokens, but brackets may touch a value. Operators of equal priority group to the left, even "**".
 */
@Injectable('TpowFormulaHelper', { dependencies: ['config'] })
export class TpowFormulaHelper {
  constructor(private readonly config: ChainConfig) {}

  /** No published chain has such a formula, so it isn't among the genesis fields. */
  private get formula(): string {
    const { genesisAsset } = this.config.hookedGenesisBlock.asset;
    return (genesisAsset as { tpowDiffFormula?: string }).tpowDiffFormula ?? '';
  }

  // Reading

  getFormulaList(formula = this.formula): string[] {
    return formula.split(/\s+/).filter(Boolean);
  }

  /** The direction is 0 if the brackets are before the value, 1 if they are after it. */
  separateParamAndBracket(token: string): { realParam: string; brackets: string; direction: 0 | 1 } {
    const closing = token.indexOf(')');
    if (closing >= 0)
      return { realParam: token.slice(0, closing), brackets: token.slice(closing), direction: 1 };
    const value = token.lastIndexOf('(') + 1;
    return { realParam: token.slice(value), brackets: token.slice(0, value), direction: 0 };
  }

  isStringNumber(text: string): boolean {
    return /^\d+$/.test(text);
  }

  /** Finds common mistakes, but not every wrong order of values and operators. */
  isValidTpowDiffFormula(formula = this.formula): boolean {
    const tokens = this.getFormulaList(formula);
    let open = 0;
    for (const token of tokens) {
      const { realParam, brackets } = this.separateParamAndBracket(token);
      open += token.includes('(') ? brackets.length : -brackets.length;
      const isValue = this.isStringNumber(realParam) || isParam(realParam);
      // A token with brackets must hold a value or nothing else; one without may also be an
      // operator. So "+)" is refused, and "(1)" too, because its value part is read as "(1".
      if (!isValue && !(brackets ? realParam === '' : isOperator(realParam))) return false;
    }
    const operator = this.getOperatorPatternString();
    // The tokens are joined by single spaces, so the pattern can look for an operator or a wrong
    // bracket at either end, and for an operator just inside a bracket, as in "( + 1 2 )".
    const misplaced = new RegExp(
      `^(\\)|${operator})|.(${operator}|\\()$|\\( (${operator}) | (${operator}) \\)`,
    );
    return tokens.length >= 3 && open === 0 && !misplaced.test(tokens.join(' '));
  }

  getOperatorPatternString(): string {
    // The signs are escaped, since a bare "*" or "+" would act as a quantifier in the pattern.
    return Object.keys(operations)
      .map((operator) => operator.replace(/\W/g, '\\$&'))
      .join('|');
  }

  // Evaluating

  calcDiffOfTransactionProfOfWork(params: TpowFormulaValues): bigint {
    // Values wait in the first stack, operators and open brackets in the second. For 2 + 3 * 4,
    // the "+" keeps waiting when "*" arrives; at the end "*" makes 12, then "+" makes 14.
    const data: bigint[] = [];
    const operators: string[] = [];
    const apply = (operator: string) => {
      // The right operand was pushed last and must be popped first, or 7 - 2 would become 2 - 7.
      const right = data.pop() ?? lacks('nextIntem', 'dataStack');
      const left = data.pop() ?? lacks('prevItem', 'dataStack');
      data.push(this.calcResult(left, operator, right));
    };
    const nextOperator = () => operators.pop() ?? lacks('operator', 'operatorStack');

    for (const token of this.checkAndGetCalcTpowDiffParam(params)) {
      if (isParam(token)) data.push(toBigInt(params[token]!));
      else if (this.isStringNumber(token)) data.push(BigInt(token));
      else if (token === '(') operators.push(token);
      else if (token === ')') {
        for (let operator = nextOperator(); operator !== '('; operator = nextOperator()) apply(operator);
      } else {
        // An empty stack counts as an open bracket, so that nothing is applied before the first
        // operator.
        const isDue = (last = '(') => last !== '(' && this.calcOperatorPriority(last, token);
        while (isDue(operators.at(-1))) apply(nextOperator());
        operators.push(token);
      }
    }
    // An opening bracket that was never closed is still on the stack here and can't be applied: "(
    // 1 2" is refused for its operator "(".
    while (operators.length) apply(nextOperator());
    return data.pop() ?? lacks('nextIntem', 'dataStack');
  }

  /** The known tokens of the formula, brackets on their own. Every parameter in it must have a value. */
  checkAndGetCalcTpowDiffParam(params: TpowFormulaValues): string[] {
    const tokens = this.getFormulaList().flatMap((token) => {
      const { realParam, brackets, direction } = this.separateParamAndBracket(token);
      return direction ? [realParam, ...brackets] : [...brackets, realParam];
    });
    return tokens.filter((token) => {
      if (isParam(token)) return params[token] !== undefined || lacks(token, 'params');
      return this.isStringNumber(token) || isOperator(token) || token === '(' || token === ')';
    });
  }

  /** Whether the stacked operator must be applied before the incoming one. */
  calcOperatorPriority(stacked: string, incoming: string): boolean {
    // Equality is what groups to the left: 2 ** 3 ** 2 is 8 ** 2 = 64, while a strict comparison
    // would give 2 ** 9 = 512.
    return this.getOperatorPriority(stacked) >= this.getOperatorPriority(incoming);
  }

  getOperatorPriority(operator: string): number {
    return operationOf(operator).priority;
  }

  calcResult(left: bigint, operator: string, right: bigint): bigint {
    return operationOf(operator).calc(left, right);
  }
}

function isParam(token: string): token is TpowFormulaParam {
  return Object.values<string>(TpowFormulaParam).includes(token);
}

function isOperator(token: string): token is TpowFormulaOperator {
  // Only own keys count, so a token such as "toString", which objects inherit, isn't taken for an
  // operator.
  return Object.hasOwn(operations, token);
}

function operationOf(operator: string): Operation {
  ensure(isOperator(operator), 'PROP_IS_INVALID', {
    prop: `operator ${operator}`,
    target: 'tpowDiffFormula',
  });
  return operations[operator];
}

function lacks(prop: string, target: string): never {
  throw refusal('PROP_IS_REQUIRE', { prop, target });
}
