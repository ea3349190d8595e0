/*
 * Runs the file and share functions as on a phone, with fakes for Capacitor's plugins. Fakes made
 * by `ask` record their name and options in `asked`, so tests can compare the calls and their
 * order. `phone` sets the platform, the permission and how sharing ends. A test's changes to
 * `phone` last into the following tests, because only the records and the storage are reset
 * between them.
 */
import { beforeEach, expect, test, vi } from 'vitest';

/** The calls of the phone's plugins that `ask` has recorded. */
const asked: unknown[] = [];
/** The short messages that were shown. The tested functions do not wait for them, so tests have to. */
const toasts: object[] = [];
const phone = { platform: 'android', permission: 'granted', shareEnds: async (): Promise<object> => ({}) };
const ask =
  <Answer>(name: string, answer: (options: never) => Answer) =>
  async (options?: object) => {
    // Recorded before the answer, so a call that then fails is still in the list.
    asked.push([name, options]);
    return answer(options as never);
  };

vi.mock('@capacitor/core', () => ({
  Capacitor: { isNativePlatform: () => true, getPlatform: () => phone.platform },
}));
vi.mock('@capacitor/filesystem', () => ({
  Filesystem: {
    // The permission fakes record nothing, so these queries do not show up in `asked`.
    checkPermissions: async () => ({ publicStorage: phone.permission }),
    requestPermissions: async () => ({ publicStorage: phone.permission }),
    writeFile: ask('write', ({ path }: { path: string }) => ({ uri: `file://${path}` })),
    deleteFile: ask('delete', () => undefined),
  },
}));
vi.mock('@capacitor/share', () => ({
  Share: { canShare: async () => ({ value: true }), share: ask('share', () => phone.shareEnds()) },
}));
vi.mock('@capacitor/toast', () => ({ Toast: { show: async (toast: object) => void toasts.push(toast) } }));
vi.mock('capacitor-native-settings', () => ({
  NativeSettings: { open: ask('settings', () => undefined) },
  AndroidSettings: {},
  IOSSettings: {},
}));

/**
 * Imported only here, because the fakes use `ask` and `phone`, which must have their values before
 * the mocked modules are loaded.
 */
const { FilesystemPlugin, SharePlugin } = await import('./files');
const messages = { successMsg: 'shared', errorMsg: 'failed', cancelMsg: 'cancelled' };

beforeEach(() => {
  // Empties the arrays in place, since the fakes keep adding to these same arrays.
  asked.length = toasts.length = 0;
  const settings = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => settings.get(key) ?? null,
    setItem: (key: string, value: string) => settings.set(key, value),
  });
});

test("offers to open the phone's settings from the second refusal on", async () => {
  phone.permission = 'denied';
  const question = vi.fn(async () => true);
  const write = () => FilesystemPlugin.writePhotoFile('aGk=', undefined, undefined, true, question);
  await expect(write()).rejects.toThrow('no storage permission');
  expect(question).not.toHaveBeenCalled();
  await expect(write()).rejects.toThrow('no storage permission');
  expect(question).toHaveBeenCalledOnce();
  // No 'write' entry means that nothing was stored. The faked settings enums give undefined for
  // every name, and `toEqual` ignores undefined properties, so `{}` matches.
  expect(asked).toEqual([['settings', {}]]);
});

test('shares a picture as a file of its own type, and deletes the file afterwards', async () => {
  phone.shareEnds = async () => ({});
  const picture = { imageData: 'data:image/jpeg;base64,aGk=', fileName: 'poster', afterSharedDel: true };
  await SharePlugin.share(picture, messages);
  const url = 'file:///Share/poster.jpeg';
  expect(asked).toEqual([
    ['write', { path: '/Share/poster.jpeg', directory: 'EXTERNAL', data: 'aGk=', recursive: true }],
    ['share', { url }],
    ['delete', { path: '/Share/poster.jpeg', directory: 'EXTERNAL' }],
  ]);
  await vi.waitFor(() => expect(toasts).toEqual([{ text: 'shared', duration: 'short', position: 'bottom' }]));
});

test('saves a picture to the gallery; on an iPhone, only the user can do that', async () => {
  const picture = 'data:image/png;base64,aGk=';
  expect(await FilesystemPlugin.savePicture(picture)).toBe(true);
  expect(asked).toMatchObject([['write', { directory: 'EXTERNAL_STORAGE' }]]);

  phone.platform = 'ios';
  // On an iPhone, the chosen activity decides the result: saving to the camera roll counts,
  // sending by mail does not, and cancelling gives false instead of an error.
  for (const [end, isSaved] of [
    [async () => ({ activityType: 'com.apple.UIKit.activity.SaveToCameraRoll' }), true],
    [async () => ({ activityType: 'com.apple.UIKit.activity.Mail' }), false],
    [async () => Promise.reject(new Error('Share canceled')), false],
  ] as const) {
    // `beforeEach` runs once for the whole test, so each round has to clear the records itself.
    asked.length = 0;
    phone.shareEnds = end;
    expect(await FilesystemPlugin.savePicture(picture)).toBe(isSaved);
    // The temporary file is deleted in all three cases, also after a cancelled share.
    expect(asked.map((entry) => (entry as [string])[0])).toEqual(['write', 'share', 'delete']);
  }
});

test('fails if sharing fails, but not if the user cancels it', async () => {
  phone.shareEnds = async () => Promise.reject(new Error('Share canceled'));
  expect(await SharePlugin.share({ url: 'https://ravelin.example' }, messages)).toBeUndefined();
  // This error differs from the one above only in its message, and that decides whether the caller
  // sees a failure.
  phone.shareEnds = async () => Promise.reject(new Error('no room'));
  await expect(SharePlugin.share({ url: 'https://ravelin.example' }, messages)).rejects.toThrow('no room');
  await vi.waitFor(() => expect(toasts).toMatchObject([{ text: 'cancelled' }, { text: 'failed' }]));
});
