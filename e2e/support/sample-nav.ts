import type { NavController } from '#shell/framework/navigation';

type Open = (address: string, query?: object, replaceUrl?: boolean) => Promise<boolean>;

/** The navigation of a sample app. Its tests are compiled with the wallet, whose pages are the only ones known there. */
export type SampleNav = Omit<NavController, 'routeTo' | 'lock'> & { routeTo: Open; lock: Open };
