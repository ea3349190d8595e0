import { moduleExceptions } from '#chain-core/model/errors/refusals';

/** What happens to a block, step by step, for those who follow it: the log "orvane-core:block". */
export const { log: logStep } = moduleExceptions('BLOCK');
