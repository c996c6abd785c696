/*
 * Turns an input into a range slider with one or more knobs, each an input of its own. Observables
 * flow into the knobs through computeds that end with the element; the user's input flows out
 * through the `slide` and `slideStop` handlers, and isn't written to the `value` observable here.
 * The list of knobs is the shared state: labels, reports and settings go through it.
 */
import * as ko from 'knockout';
import { lifetimeOfBindings } from './binding-lifetime';

/** A slider with several knobs tells the list of their values. */
export interface SlideEvent<V extends number | number[] = number> {
  readonly value: V;
}

type Reading = number | string;

export interface SliderOptions {
  /** Words the value for the label and for screen readers. */
  readonly formatter?: (value: number) => string;
  readonly slide?: (event: SlideEvent<number | number[]>) => void;
  readonly slideStop?: (event: SlideEvent<number | number[]>) => void;
  /** A list has a knob for each number. */
  readonly value?: ko.Subscribable<Reading | readonly Reading[]>;
  readonly maxValue?: ko.Subscribable<number>;
  readonly step?: ko.Subscribable<number>;
  readonly isEnabled?: ko.Subscribable<boolean>;
}

/** Makes an input a range slider. It starts from the element's "data-slider-" attributes. */
export const sliderBinding: ko.BindingHandler<SliderOptions> = {
  after: ['attr'],
  init(element: HTMLInputElement, valueAccessor) {
    const { formatter = String, slide, slideStop, value, maxValue, step, isEnabled } = valueAccessor();
    // The "attr" binding runs before this one, so it can supply these attributes.
    const { sliderMin = '0', sliderMax = '10', sliderValue = '', sliderTooltip } = element.dataset;
    const lifetime = lifetimeOfBindings(element);
    /** An input has one knob, so each further one is an input that lies over the first. */
    const knobs = [element];

    const label = (knob: HTMLInputElement) => {
      const text = formatter(knob.valueAsNumber);
      knob.ariaValueText = text;
      if (sliderTooltip !== 'hide') knob.title = text;
    };
    const report = (knob: HTMLInputElement, handler: SliderOptions['slide']) => () => {
      label(knob);
      const values = knobs.map(({ valueAsNumber }) => valueAsNumber);
      // The report has the shape of the bound value: a list if that holds one, even of a single
      // number, otherwise the first knob's number.
      handler?.({ value: Array.isArray(value?.()) ? values : values[0]! });
    };
    const listenTo = (knob: HTMLInputElement) => {
      lifetime.listen(knob, 'input', report(knob, slide));
      lifetime.listen(knob, 'change', report(knob, slideStop));
    };
    const setKnobCount = (count: number) => {
      // The bound element itself is never removed, so an empty list still leaves one knob.
      for (const knob of knobs.splice(Math.max(count, 1))) knob.remove();
      while (knobs.length < count) {
        // The copy takes over range, step and disabled state, which are attributes, but no
        // listeners. A second id or "data-bind" would clash with the first input's.
        const knob = element.cloneNode() as HTMLInputElement;
        for (const name of ['id', 'data-bind']) knob.removeAttribute(name);
        knob.classList.add('further-knob');
        knobs.at(-1)!.after(knob);
        knobs.push(knob);
        listenTo(knob);
      }
    };
    const follow = <T>(source: ko.Subscribable<T> | undefined, apply: (value: T) => void) => {
      if (source === undefined) return;
      const show = () => {
        apply(source());
        // A new maximum or step can shift a knob's value, so the labels are renewed after every
        // change. An observable that the formatter reads renews them too.
        knobs.forEach(label);
      };
      ko.computed(show, undefined, { disposeWhenNodeIsRemoved: element });
    };
    const setAll = (properties: Partial<HTMLInputElement>) => {
      for (const knob of knobs) Object.assign(knob, properties);
    };

    // The order counts, as a range input clamps its value at once: 150 set before a maximum of 200
    // would become 100. An empty value lands in the middle, so 0 to 10 starts at 5.
    setAll({ type: 'range', min: sliderMin, max: sliderMax, value: sliderValue });
    label(element);
    listenTo(element);
    lifetime.add(() => setKnobCount(1));
    follow(maxValue, (max) => setAll({ max: String(max) }));
    follow(step, (size) => setAll({ step: String(size) }));
    // Follows after maximum and step for the same reason: with the maximum still at 10, a value of
    // 50 would be cut to 10.
    follow(value, (next) => {
      const readings = [next].flat();
      setKnobCount(readings.length);
      for (const [index, reading] of readings.entries()) {
        // Readings may be texts with a unit: "40%" gives 40. Setting a value by script fires no
        // event, so nothing is reported back.
        knobs[index]!.value = String(Number.parseFloat(String(reading)));
      }
    });
    follow(isEnabled, (enabled) => setAll({ disabled: !enabled }));
  },
};
