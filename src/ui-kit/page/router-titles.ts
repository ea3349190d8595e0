import { inject, Injectable } from '@angular/core';
import { Title } from '@angular/platform-browser';
import { TitleStrategy, type ActivatedRouteSnapshot, type RouterStateSnapshot } from '@angular/router';

/** The titles of the deepest route's parent and of the route itself. If both have a title, the parent's is shown. */
export function titlesOf(root: ActivatedRouteSnapshot): [parent?: string, own?: string] {
  let deepest = root;
  while (deepest.firstChild) deepest = deepest.firstChild;
  return [deepest.parent?.title, deepest.title];
}

@Injectable({ providedIn: 'root' })
export class NavTitleStrategy extends TitleStrategy {
  private readonly title = inject(Title);

  override updateTitle({ root }: RouterStateSnapshot): void {
    this.title.setTitle(titlesOf(root).find(Boolean) ?? '');
  }
}
