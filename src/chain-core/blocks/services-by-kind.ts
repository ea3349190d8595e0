import type { BlockType } from '#chain-core/model/blocks/block-models';
import { ensure } from '#chain-core/model/errors/refusals';
import { Resolve, type Class, type ModuleStroge } from '#toolkit/module-store';

/** The service class for each kind of block. */
export type ByKind<T> = Readonly<Partial<Record<BlockType, Class<T>>>>;

/** Returns the core's only instance of the service for this kind of block. */
export function serviceFor<T>(classes: ByKind<T>, type: BlockType, modules: ModuleStroge): T {
  const service = classes[type];
  ensure(service, 'INVALID_BASE_TYPE', { base_type: type });
  return Resolve(service, modules);
}
