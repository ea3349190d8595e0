/*
 * Keeps address book entries in one table, each under its own `addressBookId`, so saving an entry
 * whose id exists replaces it.
 */
import type { Table } from './database';
import type { ChainAddressBook } from './wallet-records';

export class AddressBookStore {
  constructor(protected readonly table: Table<ChainAddressBook>) {}

  readonly getAllChainAddressBook = (): Promise<ChainAddressBook[]> => this.table.values();

  /** The stored entry, or an empty record. */
  readonly getChainAddressBook = async (id: string): Promise<Partial<ChainAddressBook>> =>
    (await this.table.get(id)) ?? {};

  readonly saveChainAddressBook = (entry: ChainAddressBook): Promise<true> =>
    this.table.put(entry.addressBookId, entry);

  /**
   * Replaces the whole entry and merges nothing. Must stay below `saveChainAddressBook`, because
   * fields are initialised in order.
   */
  readonly updateChainAddressBook = this.saveChainAddressBook;

  readonly deleteChainAddressBook = (id: string): Promise<true> => this.table.delete(id);
}
