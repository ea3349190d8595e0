import { Directive, inject, input } from '@angular/core';
import { ActivatedRoute, Router } from '@angular/router';
import type { PageAddress, PageQueries } from '#shell/framework/navigation';

/** Opens a page at a click. By default, the address is relative to the parent of the current page's route. */
@Directive({ selector: '[wNavLink]', host: { '(click)': 'navigate()' } })
export class NavLinkDirective<Address extends PageAddress> {
  readonly wNavLink = input.required<Address | readonly unknown[]>();
  readonly wNavQueryParams = input<PageQueries[Address]>();
  readonly wNavRelatived = input(true);
  readonly wNavOutlet = input<string>();
  readonly wNavReplace = input(false);

  private readonly router = inject(Router);
  private readonly route = inject(ActivatedRoute);

  /** Returns false, so that Angular prevents the click's default action. */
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
