/*
 * Turns an exception into a message and makes its detail readable again on the receiving side. The
 * detail travels as JSON text, and the accessors keep a parsed copy beside it: writing `detail`
 * updates both, and reading parses the text once at most.
 */
import type { Exception, ExceptionDetail } from '#toolkit/exceptions';
import { EXCEPTION } from '../field-numbers';
import { text } from '../wire/fields';
import { defineModel } from '../wire/message-model';

/** An exception in the form in which it is sent to another node. */
export class ExceptionModel extends defineModel('ExceptionModel', {
  message: text(EXCEPTION.message),
  detailJSON: text(EXCEPTION.detailJSON),
  PLATFORM: text(EXCEPTION.PLATFORM),
  CHANNEL: text(EXCEPTION.CHANNEL),
  BUSINESS: text(EXCEPTION.BUSINESS),
  MODULE: text(EXCEPTION.MODULE),
  FILE: text(EXCEPTION.FILE),
  CODE: text(EXCEPTION.CODE),
}) {
  private parsedDetail?: ExceptionDetail;

  static fromException(exception: Exception): ExceptionModel {
    const { message, detail, PLATFORM, CHANNEL, BUSINESS, MODULE, FILE, CODE } = exception;
    const model = new ExceptionModel({ message, PLATFORM, CHANNEL, BUSINESS, MODULE, FILE, CODE });
    model.detail = detail ?? {};
    return model;
  }

  /** The values of the message. Empty if a peer sent invalid JSON. */
  get detail(): ExceptionDetail {
    return (this.parsedDetail ??= parseRecord(this.detailJSON));
  }

  set detail(detail: ExceptionDetail) {
    this.parsedDetail = detail;
    // `JSON.stringify` throws on a bigint, so bigints become decimal text: `10n` is sent as "10"
    // and arrives as a string, not as a bigint.
    this.detailJSON = JSON.stringify(detail, (_, value) =>
      typeof value === 'bigint' ? String(value) : (value as unknown),
    );
  }
}

function parseRecord(json: string): ExceptionDetail {
  try {
    const parsed = JSON.parse(json) as unknown;
    // Valid JSON can still be a bare value such as `5` or `null`, which has no named values to
    // offer.
    return typeof parsed === 'object' && parsed ? (parsed as ExceptionDetail) : {};
  } catch {
    return {};
  }
}
