import type { BlockGetterHelper, HostModules } from '#chain-core/host/host-modules';
import { ensure } from '#chain-core/model/errors/refusals';
import { Injectable, ModuleStroge } from '#toolkit/module-store';

type HostName = keyof HostModules;

/** What the host keeps for the core. Whoever calls an operation may bring a helper of his own. */
@Injectable('hostHelpers', { dependencies: [ModuleStroge] })
export class HostHelpers {
  constructor(private readonly modules: ModuleStroge) {}

  find<Name extends HostName>(name: Name, given?: HostModules[Name]): HostModules[Name] | undefined {
    return given ?? this.modules.get<HostModules[Name]>(name);
  }

  get<Name extends HostName>(name: Name, given?: HostModules[Name]): HostModules[Name] {
    const helper = this.find(name, given);
    ensure(helper, 'NOT_EXIST', { prop: name, target: 'moduleStroge' });
    return helper;
  }

  /** For an operation that the block getters of some hosts do not have. */
  blockGetterWith(operation: keyof BlockGetterHelper, given?: BlockGetterHelper): BlockGetterHelper {
    const getter = this.get('blockGetterHelper', given);
    ensure(getter[operation], 'PROP_IS_INVALID', { prop: operation, target: 'blockGetterHelper' });
    return getter;
  }
}
