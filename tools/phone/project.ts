/*
 * Creates or updates a phone project, then completes it for this app. The needs of the plugins are
 * collected first, so a plugin without an entry stops the run before Capacitor touches the disk.
 * Capacitor's command comes next, because the completing functions work on the project that it
 * leaves. Facts about the app are read from the current directory, not from `root`, so this must
 * run in the repository's main folder.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { command } from '../command';
import { type AppFacts, completeAndroid } from './android';
import { completeIos } from './ios';
import { installedPlugins, pluginNeeds, type PluginNeeds } from './plugin-needs';

export type Platform = 'android' | 'ios';

const complete = { android: completeAndroid, ios: completeIos };

/**
 * Makes or updates the platform's project, in a folder with the platform's name. Capacitor makes it and copies the site
 * into it, then we add what this app and its plugins need.
 */
export async function makeProject(platform: Platform, root = '.', isForStore = false): Promise<void> {
  const needs = await needsOfPlugins();
  const task = existsSync(join(root, platform)) ? 'sync' : 'add';
  await command(`cap ${task} ${platform}`, { CI: 'true' }, root); // CI: Capacitor asks no questions
  await complete[platform](join(root, platform), needs, { ...(await appFacts()), isForStore });
}

async function needsOfPlugins(): Promise<PluginNeeds[]> {
  const plugins = await installedPlugins();
  const unknown = plugins.filter((name) => !Object.hasOwn(pluginNeeds, name));
  if (unknown.length) {
    throw new Error(`Say in tools/phone/plugin-needs.ts what these plugins need: ${unknown.join(', ')}`);
  }
  return plugins.map((name) => pluginNeeds[name]);
}

async function appFacts(): Promise<Omit<AppFacts, 'isForStore'>> {
  const { version, browserslist } = JSON.parse(await readFile('package.json', 'utf8')) as {
    version: string;
    browserslist: string;
  };
  // For "chrome >= 111, ios_saf >= 16.4" this finds "111" and "16.4". A browser that isn't listed
  // in this form makes it throw.
  const oldest = (browser: string) => new RegExp(`\\b${browser} >= ([\\d.]+)`).exec(browserslist)![1];
  // Version 2.3.4 becomes build 20304. Minor and patch must stay below 100, or builds collide:
  // 1.2.100 and 1.3.0 would both be 10300.
  const [major, minor, patch] = version.split('.').map(Number);
  const { plugins } = JSON.parse(await readFile('capacitor.config.json', 'utf8')) as {
    plugins: { SplashScreen: { backgroundColor: string } };
  };
  return {
    version,
    build: (major * 100 + minor) * 100 + patch,
    oldest: { webView: Number(oldest('chrome')), ios: oldest('ios_saf') },
    splashColor: plugins.SplashScreen.backgroundColor,
  };
}
