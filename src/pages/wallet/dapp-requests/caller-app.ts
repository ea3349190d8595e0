/*
 * Turns what a calling app says about itself into a name, an id and a logo, and shows them side by
 * side. describeCaller does the checks on the manifest first, so the component only renders its
 * result, with a link icon if there is no logo.
 */
import { Component, input } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';
import type { CallerApp } from '#tessel/app-bridge';
import { pictureAddress, visibleText } from './outside-text';

declare const APP_NAME: string;

/**
 * Counted before visibleText spells out hidden signs, so the shown text can be longer.
 */
const LONGEST_NAME = 40;

export interface CallerInfo {
  readonly name: string;
  /** The app's id on the platform. Everything else is only what the app says about itself. */
  readonly id: string;
  readonly logo?: string;
}

export function describeCaller({ id = '', manifest }: CallerApp = {}): CallerInfo {
  // An empty short_name falls through to name. Without a manifest the text stays empty, which
  // leads to the unknown app below.
  const said = String(manifest?.short_name || manifest?.name || '').trim();
  const mixesAlphabets = /\p{sc=Latin}/u.test(said) && /[\p{sc=Cyrillic}\p{sc=Greek}]/u.test(said);
  // Both names go through bareName, so "Wa1 let" would match "WALLET": each becomes "wallet".
  // Containing the name anywhere is enough.
  const isImpostor = mixesAlphabets || bareName(said).includes(bareName(APP_NAME));
  const icons = Array.isArray(manifest?.['icons']) ? manifest['icons'] : [];
  // An impostor loses its name and logo, but its id stays, so the user can still tell who asks.
  return {
    name:
      !said || isImpostor
        ? $localize`:@@dapp.unknownApp:Unknown app`
        : visibleText(said.slice(0, LONGEST_NAME)),
    id: visibleText(id),
    logo: isImpostor ? undefined : pictureAddress((icons[0] as { src?: unknown } | undefined)?.src),
  };
}

/** A name without accents, blanks and invisible characters, and with "l" for the signs that look like it. */
const bareName = (name: string): string =>
  name
    .normalize('NFKD')
    .replace(/[\p{Default_Ignorable_Code_Point}\p{C}\p{M}\s]/gu, '')
    .toLowerCase()
    .replace(/[1iı|]/g, 'l');

@Component({
  selector: 'w-caller-app',
  imports: [IconComponent],
  template: `
    @let caller = app();
    <div class="bg-env-2 grid size-14 shrink-0 place-content-center overflow-hidden rounded-2xl text-3xl">
      @if (caller.logo) {
        <img class="size-14 object-cover" alt="" referrerpolicy="no-referrer" [src]="caller.logo" />
      } @else {
        <ky-icon class="text-title/50" name="link-1" />
      }
    </div>
    <div class="min-w-0">
      <h2 class="text-title text-lg font-semibold wrap-anywhere">{{ caller.name }}</h2>
      <p class="text-title/75 text-sm wrap-anywhere">{{ caller.id }}</p>
    </div>
  `,
  host: { class: 'flex items-center gap-3' },
})
export class CallerAppComponent {
  readonly app = input.required<CallerInfo>();
}
