import { Component, provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';
import { environment } from './framework/environment';
import { setupDevRegistry } from './framework/dev-registry';
import { ServiceWorkerChannel } from './request-router/service-worker-channel';

@Component({
  selector: 'ravelin-app',
  template: `<h1 i18n="@@shell.welcome">Welcome to Ravelin</h1>`,
})
class AppComponent {}

setupDevRegistry(environment);
Object.assign(globalThis, { swc: new ServiceWorkerChannel() });

bootstrapApplication(AppComponent, { providers: [provideZonelessChangeDetection()] }).catch(
  (error: unknown) => console.error(error),
);
