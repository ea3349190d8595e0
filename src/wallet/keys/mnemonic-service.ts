import { Injectable } from '@angular/core';
import { bytesToHex } from '@noble/hashes/utils.js';
import { calcForDerivationPath, type ChainAccount } from './chain-accounts';
import * as mnemonics from './mnemonics';
import { modules } from './wallet-modules';

/** The languages that pages offer for a new phrase. */
export enum MnemonicLanguage {
  english = 'english',
  chineseSimplified = 'chinese_simplified',
  chineseTraditional = 'chinese_traditional',
}

/** Makes and checks phrases, and restores accounts of the outside chains from them. */
@Injectable({ providedIn: 'root' })
export class MnemonicService {
  /** The seed of the last phrase. The reference is weak, so that the secret doesn't have to stay in memory. */
  private lastSeed?: WeakRef<{ readonly mnemonic: string; readonly seed: Promise<string> }>;

  async createMnemonic(
    words?: number,
    language?: string,
  ): Promise<{ mnemonic: string; seedBuff: Uint8Array; seed: string }> {
    const created = await mnemonics.generateRandomMnemonic(words, language);
    return { ...created, seed: bytesToHex(created.seedBuff) };
  }

  getChainAccount(coinKey: string, seedHex: string, index = 0, purpose = 44): Promise<ChainAccount> {
    return calcForDerivationPath(coinKey, seedHex, index, purpose);
  }

  /** The first problem of a phrase, or undefined if the phrase is valid. */
  findPhraseErrors(phrase: string): Promise<string | undefined> {
    return mnemonics.findPhraseErrors(phrase);
  }

  /** Throws the first problem of a phrase, if there is one. */
  async checkMnemonic(phrase: string): Promise<void> {
    const problem = await mnemonics.findPhraseErrors(phrase);
    if (problem) throw new Error(problem);
  }

  async recoveryChainAccountByMnemonic(
    mnemonic: string,
    coinKey: string,
    index = 0,
    purpose = 44,
  ): Promise<ChainAccount> {
    return this.getChainAccount(coinKey, await this.seedOf(mnemonic), index, purpose);
  }

  async getMnemonicArray(phrase: string): Promise<string[]> {
    return mnemonics.phraseToWordArray(phrase);
  }

  getMnemonicStr(words: readonly string[]): Promise<string> {
    return mnemonics.wordArrayToPhrase(words);
  }

  /**
   * The seed of a phrase. If possible, the last one is used again, because accounts of one phrase are usually created in
   * a row.
   */
  private seedOf(mnemonic: string): Promise<string> {
    let last = this.lastSeed?.deref();
    if (last?.mnemonic !== mnemonic) {
      last = { mnemonic, seed: this.computeSeed(mnemonic) };
      last.seed.catch(() => (this.lastSeed = undefined));
      this.lastSeed = new WeakRef(last);
    }
    return last.seed;
  }

  private async computeSeed(mnemonic: string): Promise<string> {
    await this.checkMnemonic(mnemonic);
    const { bip39 } = await modules.getBip39();
    return bytesToHex(await bip39.mnemonicToSeed(mnemonic));
  }
}
