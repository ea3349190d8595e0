/**
 * Defines the arrays that the app and the request router exchange. A reply repeats its request's
 * id and command, so the two can be matched.
 */
export const SW_RESULT_CODE = { SUCCESS: 0, ERROR: 1 } as const;
export type SwResultCode = (typeof SW_RESULT_CODE)[keyof typeof SW_RESULT_CODE];

export type RouterRequest = [id: number, cmd: string, ...args: unknown[]];
export type RouterReply = [id: number, cmd: string, code: SwResultCode, value: unknown];

export function isRequest(message: unknown): message is RouterRequest {
  return Array.isArray(message) && typeof message[0] === 'number' && typeof message[1] === 'string';
}

/**
 * The value is not checked: `[7, 'get-lang', 0, 'en-US']` passes, `[7, 'get-lang']` does not.
 */
export function isReply(message: unknown): message is RouterReply {
  return isRequest(message) && (message[2] === SW_RESULT_CODE.SUCCESS || message[2] === SW_RESULT_CODE.ERROR);
}
