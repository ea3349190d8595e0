/*
 * Checks the rules of the quiz with a phrase that contains one word four times, since repeated
 * words are where comparing by text and comparing by object differ.
 */
import { expect, test } from 'vitest';
import { MnemonicQuiz } from './mnemonic-quiz';

const words = 'zoo zoo zoo able baker zoo'.split(' ');
const wordIn = (quiz: MnemonicQuiz, data: string) =>
  quiz._configMnemonicArr.find((word) => word.data === data && !quiz.isUsed(word))!;

test('a repeated word fits each of its places, whichever copy is tapped', () => {
  const quiz = new MnemonicQuiz(words);
  expect(quiz._configMnemonicArr.map(({ data }) => data).sort()).toEqual([...words].sort());
  for (const data of words) {
    expect(quiz.btnFlag).toBe(true);
    quiz.randomClick(wordIn(quiz, data));
    expect(quiz.allFlag).toBe(true);
  }
  expect(quiz.btnFlag).toBe(false);
});

test('no word can follow a wrong one until that is removed; right ones cannot be removed', () => {
  const quiz = new MnemonicQuiz(words);
  quiz.randomClick(wordIn(quiz, 'zoo'));
  const wrong = wordIn(quiz, 'able');
  quiz.randomClick(wrong);
  expect(quiz.allFlag).toBe(false);
  // Neither of these two calls changes anything: the wrong word in place 1 blocks the next one,
  // and the word in place 0 is right, so it stays.
  quiz.randomClick(wordIn(quiz, 'zoo'));
  quiz.btnClick1(0);
  expect(quiz.exhibitionnemonicArr.map((word) => word?.data)).toEqual([
    ...['zoo', 'able'],
    ...[undefined, undefined, undefined, undefined],
  ]);
  quiz.btnClick1(1);
  // The removed word is free again, so it can be chosen for a later place.
  expect([quiz.allFlag, quiz.isUsed(wrong)]).toEqual([true, false]);
  quiz.autoComplete();
  expect([quiz.allFlag, quiz.btnFlag]).toEqual([true, false]);
});
