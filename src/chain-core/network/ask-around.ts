import { moduleExceptions } from '#chain-core/model/errors/refusals';
import type { ExceptionModel } from '#chain-core/model/peers/exception-model';
import type { Exception } from '#toolkit/exceptions';
import type { ChainChannel } from './chain-channel';
import type { TaskHelpers } from './channel-members';
import { ChannelResponseStatus } from './messages';
import type { ChannelFilter } from './parallel-task';
import { reportedFailure } from './reported-failure';

const { AbortException, NoFoundException } = moduleExceptions('CHANNEL', 'AskAround');

/** A message about the progress, in the lists of the `…Verbose` methods. */
export interface Progress {
  readonly type: 'success' | 'info' | 'warn';
  readonly value: string;
}

export interface Question<Answer, Result> {
  readonly helpers: TaskHelpers;
  readonly filter?: ChannelFilter;
  readonly ask: (channel: ChainChannel) => Promise<Answer>;
  /** Returns undefined if the answer lacks the result, and another peer may have it. */
  readonly take: (answer: Answer, channel: ChainChannel) => Result | undefined;
  /** After how many failures to give up. Each peer may lack the result once before that counts as a failure. */
  readonly patience: number;
  /** True if nobody needs the result any more. */
  readonly isOver?: () => boolean;
  readonly tell?: (progress: Progress) => void;
  readonly onFailure?: (failure: unknown, count: number) => void;
}

/** The fields that all answers have. */
export interface Outcome {
  readonly status: number;
  readonly error?: ExceptionModel;
}

/** Asks peers for a result, one after another. Peers that have failed are asked last for a while. */
export async function askAround<Answer extends Outcome, Result>(
  question: Question<Answer, Result>,
): Promise<Result> {
  const { helpers, filter, ask, take, patience, isOver, tell, onFailure } = question;
  const lacking = new Set<ChainChannel>();
  for (let count = 0; ;) {
    if (isOver?.()) throw stopped();
    let failure: unknown;
    let hasFailed = true;
    const result = await helpers.requestChainChannel(
      { autoFreeChainChannel: false, filter },
      async (granted) => {
        const { chainChannel } = granted;
        const say = (type: Progress['type'], value: string) => tell?.({ type, value });
        say('success', `申请到可用节点(${chainChannel.address})用于请求`);
        const start = Date.now();
        try {
          const answer = await ask(chainChannel);
          say(...describe(answer, chainChannel.address, Date.now() - start));
          if (answer.status !== ChannelResponseStatus.success) throw reportedFailure(answer);
          const taken = take(answer, chainChannel);
          if (taken === undefined) {
            hasFailed = lacking.has(chainChannel);
            lacking.add(chainChannel);
            throw new NoFoundException('The peer lacks what was asked for');
          }
          granted.autoFreeChainChannel = true;
          return { taken };
        } catch (error) {
          failure = error;
          return undefined;
        }
      },
    );
    if (result) return result.taken;
    if (AbortException.is(failure) || isOver?.()) {
      tell?.({ type: 'info', value: '任务停止' });
      throw failure;
    }
    onFailure?.(failure, count);
    tell?.({ type: 'info', value: `已重试${count}次` });
    if (hasFailed && ++count >= patience) throw failure;
  }
}

export function stopped(): Exception {
  return new AbortException('The task has ended');
}

function describe({ status, error }: Outcome, address: string, elapsed: number): [Progress['type'], string] {
  const time = `+${elapsed}ms`;
  switch (status) {
    case ChannelResponseStatus.success:
      return ['success', `节点(${address})返回成功响应 ${time}`];
    case ChannelResponseStatus.error:
      return ['warn', `节点(${address})报告异常: ${error?.message} ${time}`];
    case ChannelResponseStatus.idempotentError:
      return ['warn', `节点(${address})报告幂等性异常: ${error?.message} ${time}`];
    default:
      return ['info', `节点(${address})繁忙 ${time}`];
  }
}
