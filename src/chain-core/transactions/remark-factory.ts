import { TemplateRemark } from '#chain-core/model/transactions/shared-models';
import { Injectable } from '#toolkit/module-store';

/** Makes the remarks of templates, which are sent as separate messages. */
@Injectable('RemarkFactory')
export class RemarkFactory {
  createRemark(remark: Readonly<Record<string, string>>): TemplateRemark {
    return TemplateRemark.fromObject({ remark });
  }
}
