import '@angular/compiler';
import { Injector, ɵINJECTOR_SCOPE, type Provider } from '@angular/core';

/** The app's services without its pages, for scripts, unit tests, and test pages without the app. */
export function rootInjector(...providers: Provider[]): Injector {
  return Injector.create({ providers: [{ provide: ɵINJECTOR_SCOPE, useValue: 'root' }, ...providers] });
}
