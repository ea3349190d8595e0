import { booleanAttribute, Component, input, Output } from '@angular/core';
import { Subject } from 'rxjs';

export enum DatePickerType {
  DATE = 'date',
  TIME = 'time',
  DATETIME_LOCAL = 'datetime-local',
}

/**
 * The platform's own picker for dates and times. Shows and emits them in UTC. Don't pass an emitted text back as
 * `value`: its time would be read as local time, or cause an error.
 */
@Component({
  selector: 'vo-date-picker',
  template: `
    @if (labelFor()) {
      <button type="button" (click)="picker.showPicker()"><ng-content /></button>
    }
    <input
      #picker
      [class.hidden-picker]="labelFor()"
      [type]="type()"
      [value]="toText(value())"
      [min]="toText(minValue())"
      [max]="toText(maxValue())"
      (input)="valueChange.next(picker.value)"
    />
  `,
  styles: `
    :host {
      position: relative;
      display: grid;
      place-content: center;
    }
    .hidden-picker {
      position: absolute;
      z-index: -1;
      bottom: 0;
      width: 0;
      height: 0;
      opacity: 0;
    }
  `,
})
export class DatePickerComponent {
  readonly type = input(DatePickerType.DATETIME_LOCAL);
  readonly value = input<Date | number | string>();
  readonly minValue = input<Date | number | string>();
  readonly maxValue = input<Date | number | string>();
  /** Shows the component's content as a button in place of the field. */
  readonly labelFor = input(false, { transform: booleanAttribute });

  /** The field's text after each change by the user. */
  @Output() readonly valueChange = new Subject<string>();

  protected toText(date?: Date | number | string): string {
    if (date === undefined) return '';
    const text = new Date(date).toISOString();
    const from = this.type() === DatePickerType.TIME ? 11 : 0;
    return text.slice(from, this.type() === DatePickerType.DATE ? 10 : 16);
  }
}
