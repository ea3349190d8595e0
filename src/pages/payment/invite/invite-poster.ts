/*
 * Prepares what is needed to share an invite code: a text, a file name and a `draw` function.
 */
import { inject, Injectable } from '@angular/core';
import { PosterSharing } from '#pages/shared/poster/poster-sharing';
import { PosterImageRenderer } from '#pages/shared/poster/poster-image-renderer';

/** Shares a page's invite code as a picture. */
@Injectable()
export class InvitePoster extends PosterSharing {
  private readonly renderer = inject(PosterImageRenderer);

  of(inviteCode: string, address: string) {
    return {
      content: `${inviteCode} ${address}`,
      fileName: 'ravelin-invite',
      // The component is imported when `draw` is called, so callers that never draw do not load
      // it.
      draw: async () => {
        const { InviteSharePicture } = await import('./invite-share-picture');
        return this.renderer.draw(InviteSharePicture, { inviteCode, address });
      },
    };
  }
}
