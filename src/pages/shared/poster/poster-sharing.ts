import { inject, Injectable } from '@angular/core';
import { ToastPlugin } from '#shell/device/feedback';
import { FilesystemPlugin, SharePlugin } from '#shell/device/files';
import { Environment } from '#shell/framework/environment';
import { LoggerService } from '#shell/framework/logger';
import { singleFlight } from '#shell/framework/pacing';
import { PermissionService } from '#shell/services/permission-service';

/** A picture with a code for others to scan. */
export interface Poster {
  /** Identifies what the picture shows. The picture is drawn again when this changes. */
  readonly content: string;
  /** The name without extension. */
  readonly fileName?: string;
  /** Returns a data URL. */
  draw(): Promise<string>;
}

/** Shares or saves a page's poster, which is drawn when it is first needed. */
@Injectable()
export class PosterSharing {
  private readonly permissions = inject(PermissionService);
  private readonly environment = inject(Environment);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'posters');
  private drawn?: { readonly content: string; readonly imageData: string };
  private lastTask = Promise.resolve();

  readonly share = singleFlight((poster: Poster) =>
    this.handOver(poster, sharingFailed, async (imageData) => {
      const successMsg = $localize`:@@receive.shared:Shared Successfully`;
      const cancelMsg = $localize`:@@receive.shareCanceled:Share canceled`;
      const { fileName } = poster;
      // `share` itself tells the user the result.
      const messages = { successMsg, cancelMsg, errorMsg: sharingFailed };
      await SharePlugin.share({ imageData, fileName }, messages).catch((error: unknown) =>
        this.console.warn(error),
      );
    }),
  );

  readonly save = singleFlight((poster: Poster) =>
    this.handOver(poster, $localize`:@@receive.saveFailed:Save Failed`, async (imageData) => {
      const isSaved = await FilesystemPlugin.savePicture(imageData);
      // In development, the browser shows the download itself.
      if (!isSaved || this.environment.development) return;
      void ToastPlugin.show($localize`:@@receive.saved:Saved Successfully`);
    }),
  );

  /** Runs one task after the other, because both ask for the same permission and need the same picture. */
  private handOver(
    poster: Poster,
    failureText: string,
    take: (imageData: string) => Promise<void>,
  ): Promise<void> {
    this.lastTask = this.lastTask.then(async () => {
      let problem = failureText;
      try {
        if (!(await this.permissions.requestFilesystem())) return;
        problem = $localize`:@@receive.drawFailed:The picture could not be created. Please try again.`;
        const imageData = await this.draw(poster);
        problem = failureText;
        await take(imageData);
      } catch (error) {
        this.console.error(error);
        void ToastPlugin.show(problem);
      }
    });
    return this.lastTask;
  }

  private async draw({ content, draw }: Poster): Promise<string> {
    if (this.drawn?.content !== content) this.drawn = { content, imageData: await draw() };
    return this.drawn.imageData;
  }
}

const sharingFailed = $localize`:@@receive.shareFailed:Sharing Failed`;
