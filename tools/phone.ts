import { buildSite } from './build';
import { makeProject, type Platform } from './phone/project';

/** `npm run phone -- android`: a project for the phone's own tools, with the release inside. */
const openedWith: Record<Platform, string> = { android: 'Android Studio', ios: 'Xcode, on a Mac' };

const platform = process.argv[2] as Platform;
if (!Object.hasOwn(openedWith, platform ?? '')) {
  console.error(`Say for which phones: npm run phone -- ${Object.keys(openedWith).join(' | ')}`);
  process.exit(1);
}
await buildSite('production');
await makeProject(platform);
console.log(
  `\nThe project is in ${platform}/. To open it in ${openedWith[platform]}: npx cap open ${platform}`,
);
