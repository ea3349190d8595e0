import { moduleExceptions } from '#chain-core/model/errors/refusals';

/** Logs under "orvane-core:BLOCK". */
export const { log: logStep } = moduleExceptions('BLOCK');
