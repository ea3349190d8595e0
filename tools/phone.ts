import { buildSite } from './build';
import { makeProject, type Platform } from './phone/project';

// `npm run phone -- android` makes a project for Android Studio, with the release inside. With "store" after it, the
// app doesn't install new versions itself, because the app store does.

const openedWith: Record<Platform, string> = { android: 'Android Studio', ios: 'Xcode, on a Mac' };

const [platform, target] = process.argv.slice(2) as [Platform, string?];
if (!Object.hasOwn(openedWith, platform ?? '') || ![undefined, 'store'].includes(target)) {
  console.error(`Say for which phones: npm run phone -- ${Object.keys(openedWith).join(' | ')} [store]`);
  process.exit(1);
}
if (target) process.env['APP_CHANNEL'] = target;
await buildSite('production');
await makeProject(platform, '.', target === 'store');
console.log(
  `\nThe project is in ${platform}/. To open it in ${openedWith[platform]}: npx cap open ${platform}`,
);
