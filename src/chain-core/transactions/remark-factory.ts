import { TemplateRemark } from '#chain-core/model/transactions/shared-models';
import { Injectable } from '#toolkit/module-store';

/** Makes messages that contain only a remark. */
@Injectable('RemarkFactory')
export class RemarkFactory {
  createRemark(remark: Readonly<Record<string, string>>): TemplateRemark {
    return TemplateRemark.fromObject({ remark });
  }
}
