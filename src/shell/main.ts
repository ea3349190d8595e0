import { Component, provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';

@Component({
  selector: 'ravelin-app',
  template: `<h1 i18n="@@shell.welcome">Welcome to Ravelin</h1>`,
})
class AppComponent {}

bootstrapApplication(AppComponent, { providers: [provideZonelessChangeDetection()] }).catch(
  (error: unknown) => console.error(error),
);
