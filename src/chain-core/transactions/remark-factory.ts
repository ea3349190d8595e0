import { TemplateRemark } from '#chain-core/model/transactions/shared-models';
import { Injectable } from '#toolkit/module-store';

/** Makes the remarks of templates, which travel as messages of their own. */
@Injectable('RemarkFactory')
export class RemarkFactory {
  createRemark(remark: Readonly<Record<string, string>>): TemplateRemark {
    return TemplateRemark.fromObject({ remark });
  }
}
