import { ensure } from '#chain-core/model/errors/refusals';
import type { TypeTable } from './type-rules';

/** Types that change the state of an account. They move no amounts except the fee. */
export const accountTypes = {
  /**
   * Registers the public key of the pay secret. From then on, the account's transactions need signatures with both
   * keys.
   */
  SIGNATURE: {
    recipient: 'none',
    verify({ publicKey }) {
      const { isValidSecondPublicKey } = this.baseHelper;
      this.checkField(
        publicKey,
        isValidSecondPublicKey,
        'publicKey',
        'signatureAsset',
        'account second publicKey',
      );
    },
    *changes({ publicKeyBuffer }, { sender }) {
      yield ['setSecondPublicKey', { ...sender, secondPublicKeyBuffer: publicKeyBuffer }];
    },
  },

  DELEGATE: {
    recipient: 'none',
    changes: (_record, { sender }) => [['registerToDelegate', sender]],
  },
  ACCEPT_VOTE: {
    recipient: 'none',
    changes: (_record, { sender }) => [['acceptVote', sender]],
  },
  REJECT_VOTE: {
    recipient: 'none',
    changes: (_record, { sender }) => [['rejectVote', sender]],
  },

  /** The recipient is the delegate voted for. */
  VOTE: {
    recipient: 'required',
    recordLabel: 'voteAsset',
    verify({ equity }) {
      this.checkForm(equity, this.baseHelper.isValidAccountEquity, 'equity', 'voteAsset', 'account equity');
    },
    *changes({ equity }, { sender, recipientId }) {
      yield ['voteEquity', { ...sender, equity: `-${equity}`, sourceEquity: equity, recipientId }];
    },
  },

  USERNAME: {
    recipient: 'none',
    storageKey: 'alias',
    verify(record, body) {
      const { alias } = record;
      const target = 'usernameAsset';
      ensure(alias, 'PROP_IS_REQUIRE', { prop: 'alias', target });
      this.checkForm(alias, this.baseHelper.isString, 'username', target, 'string');
      // User names may contain the name of the chain only in transactions that are valid from the first block on.
      const isGenesis = body.applyBlockHeight === 1;
      const isUsername = /^\w{1,20}$/.test(alias);
      ensure(isUsername, 'PROP_IS_INVALID', {
        prop: `alias ${alias}`,
        type: isGenesis ? 'genesis username' : 'username',
        target,
      });
      const namesChain = alias.toLowerCase().includes(this.configHelper.chainName);
      ensure(isGenesis || !namesChain, 'SHOULD_NOT_INCLUDE', {
        prop: `alias ${alias}`,
        value: 'chain name',
        target,
      });
      this.verifyStorageValue(body, record, 'username');
      ensure(!this.isAddress(alias), 'SHOULD_NOT_BE', {
        to_compare_prop: `username ${alias}`,
        to_target: target,
        be_compare_prop: 'address',
      });
    },
    *changes({ alias }, { sender }) {
      yield ['setUsername', { ...sender, alias }];
    },
  },
} satisfies TypeTable;
