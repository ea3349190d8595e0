import { Component, provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';

@Component({ selector: 'ravelin-app', template: 'gallery' })
class Sample {}

export function start(): Promise<unknown> {
  return bootstrapApplication(Sample, { providers: [provideZonelessChangeDetection()] });
}
