import { moduleExceptions } from '#chain-core/model/errors/refusals';

/** Logs the steps of making and replaying blocks under "orvane-core:BLOCK". */
export const { log: logStep } = moduleExceptions('BLOCK');
