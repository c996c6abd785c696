import * as ko from 'knockout';
import { lifetimeOfBindings } from './binding-lifetime';

export interface SlideEvent {
  readonly value: number;
}

export interface SliderOptions {
  /** Words the value for the label and for screen readers. */
  readonly formatter?: (value: number) => string;
  readonly slide?: (event: SlideEvent) => void;
  readonly slideStop?: (event: SlideEvent) => void;
  readonly value?: ko.Subscribable<number | string>;
  readonly maxValue?: ko.Subscribable<number>;
  readonly step?: ko.Subscribable<number>;
  readonly isEnabled?: ko.Subscribable<boolean>;
}

/** Makes an input a range slider. It starts from the element's "data-slider-" attributes. */
export const sliderBinding: ko.BindingHandler<SliderOptions> = {
  after: ['attr'],
  init(element: HTMLInputElement, valueAccessor) {
    const { formatter = String, slide, slideStop, value, maxValue, step, isEnabled } = valueAccessor();
    const { sliderMin = '0', sliderMax = '10', sliderValue = '', sliderTooltip } = element.dataset;
    const lifetime = lifetimeOfBindings(element);

    const label = () => {
      const text = formatter(element.valueAsNumber);
      element.ariaValueText = text;
      if (sliderTooltip !== 'hide') element.title = text;
    };
    const report = (handler?: (event: SlideEvent) => void) => () => {
      label();
      handler?.({ value: element.valueAsNumber });
    };
    const follow = <T>(source: ko.Subscribable<T> | undefined, apply: (value: T) => void) => {
      if (source === undefined) return;
      const show = () => {
        apply(source());
        label();
      };
      ko.computed(show, undefined, { disposeWhenNodeIsRemoved: element });
    };

    element.type = 'range';
    element.min = sliderMin;
    element.max = sliderMax;
    element.value = sliderValue;
    label();
    lifetime.listen(element, 'input', report(slide));
    lifetime.listen(element, 'change', report(slideStop));
    follow(maxValue, (max) => {
      element.max = String(max);
    });
    follow(step, (size) => {
      element.step = String(size);
    });
    follow(value, (next) => {
      element.value = String(Number.parseFloat(String(next)));
    });
    follow(isEnabled, (enabled) => {
      element.disabled = !enabled;
    });
  },
};
