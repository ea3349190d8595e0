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

/** The plugin's names of its directories, known without loading it. */
export const Directory = {
  Data: 'DATA' as AnyDirectory.Data,
  External: 'EXTERNAL' as AnyDirectory.External,
  ExternalStorage: 'EXTERNAL_STORAGE' as AnyDirectory.ExternalStorage,
};

const FIRST_REQUEST = 'fs-permission-first-request';
const filesystem = () => import('@capacitor/filesystem');
const newPhotoPath = () => `/Pictures/Kiv/${Date.now()}.png`;

export const FilesystemPlugin = {
  /** The question is put from the second refusal on: the first was given a moment ago, in the phone's own dialog. */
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
   * Puts a picture among the user's own. On an iPhone only the user can do that, in the share sheet: false when they did
   * something else there.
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

/** The user's own folders are out of a page's reach, but for the browser's downloads. */
function download(base64: string, path: string): WriteFileResult {
  const link = document.createElement('a');
  link.href = `data:image/png;base64,${base64}`;
  link.download = path.slice(path.lastIndexOf('/') + 1);
  link.click();
  return { uri: link.download };
}

export const FileOpenerPlugin = {
  /** Opens the file, given by its address, with the phone's default application for it. */
  async open(filePath: string): Promise<void> {
    if (!onPhone) return void window.open(filePath, '_blank', 'noopener');
    const { FileViewer } = await import('@capacitor/file-viewer');
    await FileViewer.openDocumentFromLocalPath({ path: decodeURI(filePath.replace(/^file:\/\//, '')) });
  },
};

export interface PictureShareOptions extends ShareOptions {
  /** A picture as a data address. */
  imageData?: string;
  /** Without its ending, which follows from the picture. */
  fileName?: string;
  afterSharedDel?: boolean;
}

export interface ShareMessages {
  successMsg: string;
  errorMsg: string;
  cancelMsg: string;
}

export const SharePlugin = {
  /** Tells the user how it ended; nothing comes back when they cancelled. */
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
      // The picture was only made for sharing: one that cannot be deleted is no failure of it.
      if (afterSharedDel && file) await FilesystemPlugin.deleteFile(file).catch(() => {});
    }
  },

  /** The address of a picture that was shared before; fails when there is none of that name. */
  async getShareImage(name: string): Promise<string> {
    return (await FilesystemPlugin.stat({ path: `/Share/${name}`, directory: Directory.External })).uri;
  },
};

const pictureType = (imageData: string) => /^data:image\/([^;,]+)/.exec(imageData)?.[1] ?? 'png';

/** To delete the file by its address alone, Android 11 and 12 ask for a right to the user's own pictures. */
async function writeSharedPicture(
  imageData: string,
  fileName: string,
): Promise<DeleteFileOptions & { uri: string }> {
  const file = { path: `/Share/${fileName}.${pictureType(imageData)}`, directory: Directory.External };
  const { uri } = await FilesystemPlugin.writePhotoFile(imageData, file.path, file.directory, false);
  return { ...file, uri };
}

/** The plugin hands no files to a browser's share sheet. */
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
