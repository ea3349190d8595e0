import type {
  AppendFileOptions,
  DeleteFileOptions,
  Directory as AnyDirectory,
  ReadFileOptions,
  StatOptions,
  StatResult,
  WriteFileOptions,
  WriteFileResult,
} from '@capacitor/filesystem';
import { Capacitor } from '@capacitor/core';
import type { ShareOptions, ShareResult } from '@capacitor/share';
import { ToastPlugin } from './feedback';
import { onPhone, openAppSettings, type RefusalQuestion } from './phone';

/** The plugin's names for directories, repeated here to avoid loading it. */
export const Directory = {
  Data: 'DATA' as AnyDirectory.Data,
  External: 'EXTERNAL' as AnyDirectory.External,
  ExternalStorage: 'EXTERNAL_STORAGE' as AnyDirectory.ExternalStorage,
};

const FIRST_REQUEST = 'fs-permission-first-request';
const filesystem = () => import('@capacitor/filesystem');
const newPhotoPath = () => `/Pictures/Kiv/${Date.now()}.png`;

export const FilesystemPlugin = {
  /**
   * Asks for permission to store files. From the second request on, asks the `refusalQuestion` after a refusal, and
   * opens the phone's settings if the user agrees. The first time, the user has just refused in the phone's own dialog.
   */
  async checkAndRequestPermissions(refusalQuestion?: RefusalQuestion): Promise<boolean> {
    const { Filesystem } = await filesystem();
    if ((await Filesystem.checkPermissions()).publicStorage === 'granted') return true;
    const askedBefore = localStorage.getItem(FIRST_REQUEST) !== null;
    const { publicStorage } = await Filesystem.requestPermissions();
    localStorage.setItem(FIRST_REQUEST, 'true');
    if (publicStorage === 'granted') return true;
    if (askedBefore && (await refusalQuestion?.())) await openAppSettings();
    return false;
  },

  readPhotoFile: (
    path: string,
    directory: AnyDirectory = Directory.ExternalStorage,
  ): Promise<string | Blob> => FilesystemPlugin.readDocumentFile({ path, directory }),

  async readDocumentFile(options: ReadFileOptions): Promise<string | Blob> {
    return (await (await filesystem()).Filesystem.readFile(options)).data;
  },

  /** @param data a picture as a data address, or its base64 text */
  async writePhotoFile(
    data: string,
    path = newPhotoPath(),
    directory: AnyDirectory = Directory.ExternalStorage,
    checkPermission = true,
    refusalQuestion?: RefusalQuestion,
  ): Promise<WriteFileResult> {
    const base64 = data.slice(data.indexOf(',') + 1);
    if (!onPhone && directory === Directory.ExternalStorage) return download(base64, path);
    return FilesystemPlugin.writeDocumentFile(
      { path, directory, data: base64 },
      checkPermission,
      refusalQuestion,
    );
  },

  /**
   * Saves a picture to the user's gallery, or in a browser as a download. In the iPhone app, the user does that in the
   * share sheet: returns false if they did something else there.
   */
  async savePicture(imageData: string): Promise<boolean> {
    if (Capacitor.getPlatform() !== 'ios') {
      await FilesystemPlugin.writePhotoFile(imageData, undefined, undefined, false);
      return true;
    }
    const { Share } = await import('@capacitor/share');
    const picture = await writeSharedPicture(imageData, String(Date.now()));
    try {
      const { activityType } = await Share.share({ url: picture.uri });
      return activityType?.endsWith('SaveToCameraRoll') === true;
    } catch (error) {
      if (isCancel(error)) return false;
      throw error;
    } finally {
      await FilesystemPlugin.deleteFile(picture).catch(() => {});
    }
  },

  async writeDocumentFile(
    options: WriteFileOptions,
    checkPermission = true,
    refusalQuestion?: RefusalQuestion,
  ): Promise<WriteFileResult> {
    if (checkPermission && !(await FilesystemPlugin.checkAndRequestPermissions(refusalQuestion))) {
      throw new Error('no storage permission');
    }
    return (await filesystem()).Filesystem.writeFile({ recursive: true, ...options });
  },

  async deleteFile({ path, directory }: DeleteFileOptions): Promise<void> {
    await (await filesystem()).Filesystem.deleteFile({ path, directory });
  },
  async appendDocumentFile(options: AppendFileOptions): Promise<void> {
    await (await filesystem()).Filesystem.appendFile(options);
  },
  async stat(options: StatOptions): Promise<StatResult> {
    return (await filesystem()).Filesystem.stat(options);
  },
};

/** Saves a file as a browser download, because the plugin cannot write to the user's folders there. */
function download(base64: string, path: string): WriteFileResult {
  const link = document.createElement('a');
  link.href = `data:image/png;base64,${base64}`;
  link.download = path.slice(path.lastIndexOf('/') + 1);
  link.click();
  return { uri: link.download };
}

export const FileOpenerPlugin = {
  /** Opens the file at this address, in a browser in a new tab. */
  async open(filePath: string): Promise<void> {
    if (!onPhone) return void window.open(filePath, '_blank', 'noopener');
    const { FileViewer } = await import('@capacitor/file-viewer');
    await FileViewer.openDocumentFromLocalPath({ path: decodeURI(filePath.replace(/^file:\/\//, '')) });
  },
};

export interface PictureShareOptions extends ShareOptions {
  /** A picture as a data address. */
  imageData?: string;
  /** The file's name without its extension, which depends on the picture. */
  fileName?: string;
  afterSharedDel?: boolean;
}

export interface ShareMessages {
  successMsg: string;
  errorMsg: string;
  cancelMsg: string;
}

export const SharePlugin = {
  /** Shares a picture, a text or a link, and tells the user how it went. Returns undefined if the user cancelled. */
  async share(options: PictureShareOptions, messages: ShareMessages): Promise<ShareResult | undefined> {
    const { Share } = await import('@capacitor/share');
    const { imageData, fileName = String(Date.now()), afterSharedDel, ...shared } = options;
    let file: DeleteFileOptions | undefined = shared.url ? { path: shared.url } : undefined;
    try {
      if (!(await Share.canShare()).value) {
        throw new Error('your device does not support the sharing function');
      }
      let result: ShareResult;
      if (imageData && !onPhone) result = await sharePicture(imageData, fileName, shared);
      else {
        if (imageData) {
          const picture = await writeSharedPicture(imageData, fileName);
          file = picture;
          shared.url = picture.uri;
        }
        result = await Share.share(shared);
      }
      void ToastPlugin.show(result ? messages.successMsg : messages.cancelMsg, 'short');
      return result;
    } catch (error) {
      const cancelled = isCancel(error);
      void ToastPlugin.show(cancelled ? messages.cancelMsg : messages.errorMsg, 'short');
      if (cancelled) return undefined;
      throw error;
    } finally {
      // The caller no longer needs the file, so a failure to delete it does not matter.
      if (afterSharedDel && file) await FilesystemPlugin.deleteFile(file).catch(() => {});
    }
  },

  /** The address of a shared picture's file. The name includes the extension. Throws if there is no such file. */
  async getShareImage(name: string): Promise<string> {
    return (await FilesystemPlugin.stat({ path: `/Share/${name}`, directory: Directory.External })).uri;
  },
};

const pictureType = (imageData: string) => /^data:image\/([^;,]+)/.exec(imageData)?.[1] ?? 'png';

/**
 * Writes a picture to share. Also returns its path, by which it can be deleted: to delete a file by its address,
 * Android 11 and 12 would ask for access to the user's pictures.
 */
async function writeSharedPicture(
  imageData: string,
  fileName: string,
): Promise<DeleteFileOptions & { uri: string }> {
  const file = { path: `/Share/${fileName}.${pictureType(imageData)}`, directory: Directory.External };
  const { uri } = await FilesystemPlugin.writePhotoFile(imageData, file.path, file.directory, false);
  return { ...file, uri };
}

/** Shares a picture directly, because in a browser the plugin cannot share files. */
async function sharePicture(
  imageData: string,
  fileName: string,
  { title, text }: ShareOptions,
): Promise<ShareResult> {
  const picture = await (await fetch(imageData)).blob();
  const file = new File([picture], `${fileName}.${pictureType(imageData)}`, { type: picture.type });
  await navigator.share({ files: [file], title, text });
  return {};
}

function isCancel(error: unknown): boolean {
  const { name, message } = error as Error;
  return name === 'AbortError' || message?.toLowerCase() === 'share canceled';
}
