/*
 * Checks which single way PartnerApp takes to the partner's application: web site, installed app
 * or installer. Each way is replaced by a fake that writes a word to a list.
 */
import { expect, it, vi } from 'vitest';
import { BrowserPlugin } from '#shell/device/app';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { TesselAppBridge } from '#shell/services/tessel-app-bridge';
import { rootInjector } from '#wallet/testing/root-injector';
import { PartnerApp } from './partner-app';

/**
 * The folder "two" belongs to version 2, which the fake platform below reports.
 */
const list = {
  base_config: { base_url: 'https://apps.example', app_path: '/all' },
  applist: { nebrivo: { tesselTarget2: 'two' } },
};

it.each([
  ['its site, if the wallet does not run on the platform', undefined, list, 'site'],
  ['the installed app', { has: true }, list, 'open alphanebrivo.example.tessel'],
  [
    'the installer of the package for this platform version',
    { has: false },
    list,
    'install https://apps.example/all/nebrivo/two/metadata.json',
  ],
  ['its site, if the list of apps cannot be read', { has: false }, 'no list', 'site'],
])("opens the partner's application: %s", async (_, platform, reply, expected) => {
  // Collects each action, so the final comparison also fails if two ways are taken.
  const done: string[] = [];
  vi.spyOn(BrowserPlugin, 'open').mockImplementation(async () => void done.push('site'));
  vi.stubGlobal('fetch', async () => Response.json(reply));
  // Without a platform, the bridge is undefined, just as the optional injection yields null
  // elsewhere.
  const bridge = platform && {
    canOpenUrl: async () => ({ success: platform.has }),
    openApp: async (id: string) => done.push(`open ${id}`),
    appVersionUpdate: async (address: string) => done.push(`install ${address}`),
    getTesselBrowserVersion: () => 2,
  };
  // "test" is not production, hence the "alpha" before the expected app id.
  const app = rootInjector(
    { provide: Environment, useValue: new AppEnvironment('test') },
    { provide: TesselAppBridge, useValue: bridge },
  ).get(PartnerApp);
  await app.goToNebrivo();
  expect(done).toEqual([expected]);
});
