import { Directive, inject, input } from '@angular/core';
import { ActivatedRoute, Router, type Params } from '@angular/router';

/** Navigates at a click, to a neighbour of the page's own route unless told otherwise. */
@Directive({ selector: '[wNavLink]', host: { '(click)': 'navigate()' } })
export class NavLinkDirective {
  readonly wNavLink = input.required<string | readonly unknown[]>();
  readonly wNavQueryParams = input<Params>();
  readonly wNavRelatived = input(true);
  readonly wNavOutlet = input<string>();
  readonly wNavReplace = input(false);

  private readonly router = inject(Router);
  private readonly route = inject(ActivatedRoute);

  /** Answers false, by which Angular prevents the click's default action. */
  protected navigate(): false {
    const commands = [this.wNavLink()].flat();
    const outlet = this.wNavOutlet();
    void this.router.navigate(outlet ? [{ outlets: { [outlet]: commands } }] : commands, {
      relativeTo: this.wNavRelatived() ? this.route.parent : null,
      queryParams: this.wNavQueryParams(),
      replaceUrl: this.wNavReplace(),
    });
    return false;
  }
}
