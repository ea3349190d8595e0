import type { BlockGetterHelper, HostModules } from '#chain-core/host/host-modules';
import { ensure } from '#chain-core/model/errors/refusals';
import { Injectable, ModuleStroge } from '#toolkit/module-store';

type HostName = keyof HostModules;

/** Finds the helpers that a host has added. A caller can pass its own helper instead. */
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

  /** Refuses a block getter without this operation, which some hosts lack. */
  blockGetterWith(operation: keyof BlockGetterHelper, given?: BlockGetterHelper): BlockGetterHelper {
    const getter = this.get('blockGetterHelper', given);
    ensure(getter[operation], 'PROP_IS_INVALID', { prop: operation, target: 'blockGetterHelper' });
    return getter;
  }
}
