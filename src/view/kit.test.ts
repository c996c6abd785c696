/*
 * Checks the kit as templates meet it: markup is bound to a view model in the real page,
 * observables are changed, and the resulting DOM is compared. The first group puts a policy on the
 * page that forbids code made from strings, and nothing here takes it back, so the tests after it
 * run under it too. The others cover the cleaned "html" binding, the list operations, default
 * values and the translation binding.
 */
import { beforeAll, describe, expect, it, vi } from 'vitest';
import { ko, observableWithDefault } from './kit';
import { I18nBinding, TextUpdate } from './texts';

/**
 * Binding runs synchronously, so an error in a binding is thrown out of this call; the tests of
 * refused values rely on that.
 */
function render(markup: string, viewModel: object): HTMLElement {
  const element = document.createElement('div');
  element.innerHTML = markup;
  document.body.append(element);
  ko.applyBindings(viewModel, element);
  return element;
}

describe('on a page that refuses generated code', () => {
  beforeAll(() => {
    const policy = document.createElement('meta');
    policy.httpEquiv = 'Content-Security-Policy';
    policy.content = "script-src * 'unsafe-inline'";
    document.head.append(policy);
    // Proves that the policy works. Without this check the group could pass although the bindings
    // were compiled from strings, which the policy is there to rule out.
    expect(() => new Function('return 1')).toThrow();
  });

  it('binds lists, templates, components and events, and follows observables', async () => {
    const items = ko.observableArray(['a', 'b']);
    const taken: string[] = [];
    const isOpen = ko.observable(false);
    const text = ko.observable('first');
    ko.components.register('test-part', {
      viewModel: class {
        constructor(readonly params: { title: string }) {}
      },
      template: '<h1 data-bind="text: params.title"></h1>',
    });
    // The row template is named without data of its own, so it keeps the context of the list item:
    // `$index`, `name` and `$parent` are those of the "foreach".
    const element = render(
      `<script type="text/html" id="row"><b data-bind="text: $index() + name + $parent.suffix"></b></script>
       <!-- ko foreach: { data: items, as: 'name' } --><i data-bind="template: 'row', click: $parent.take"></i><!-- /ko -->
       <input data-bind="textInput: text, css: { active: isOpen }">
       <!-- ko if: isOpen --><u data-bind="component: { name: 'test-part', params: { title: text } }"></u><!-- /ko -->`,
      { items, isOpen, text, suffix: '!', take: (item: string) => taken.push(item) },
    );
    const rows = () => [...element.querySelectorAll('i')].map((row) => row.textContent);
    expect(rows()).toEqual(['0a!', '1b!']);

    items.insertAt(1, 'new');
    items.removeAt(0);
    // The list went from a, b to a, new, b and then to new, b. The kept rows must follow their
    // index, not just their item.
    expect(rows()).toEqual(['0new!', '1b!']);
    element.querySelector('i')?.click();
    expect(taken).toEqual(['new']);

    const input = element.querySelector('input')!;
    input.value = 'second';
    // Setting the value by script fires no event, so the binding has to be told.
    input.dispatchEvent(new Event('input'));
    isOpen(true);
    expect(text()).toBe('second');
    expect(input.className).toBe('active');
    // The kit loads components asynchronously, even registered ones, so the heading appears later
    // than the other changes.
    await vi.waitFor(() => expect(element.querySelector('h1')?.textContent).toBe('second'));
  });
});

it('cleans markup that a template shows', () => {
  const element = render('<p data-bind="html: text"></p>', {
    text: ko.observable('<b>bold</b><img src="x" onerror="alert(1)"><script>alert(1)</script>'),
  });
  expect(element.querySelector('p')?.innerHTML).toBe('<b>bold</b><img src="x">');
});

it('announces an insertion into a list once', () => {
  const items = ko.observableArray([1, 3]);
  const seen: number[][] = [];
  // The copy matters: the observable hands out its one inner array, which later changes would
  // alter in the record too.
  items.subscribe((value) => seen.push([...value]));
  items.insertAt(1, 2);
  expect(seen).toEqual([[1, 2, 3]]);
});

describe('defaultValue', () => {
  it.each([
    { held: null, defaultValue: 'x', value: 'x' },
    { held: undefined, defaultValue: 0, value: 0 },
    { held: false, defaultValue: true, value: false },
    { held: '', defaultValue: 'x', value: '' },
    { held: undefined, defaultValue: null, value: undefined },
  ])('gives $value for $held with the default $defaultValue', ({ held, defaultValue, value }) => {
    // Only null and undefined give way to the default; false and the empty text are values. When
    // the default is absent as well, nothing is written, so undefined doesn't turn into null.
    expect(ko.observable<unknown>(held).extend({ defaultValue })()).toBe(value);
  });

  it('returns to the default', () => {
    const name = observableWithDefault('');
    name('typed');
    name.useDefaultValue();
    expect(name()).toBe('');
  });
});

describe('I18nBinding', () => {
  const translator = { getTranslation: (group: string, key: string) => `${group}/${key}` };
  I18nBinding('testText', translator, TextUpdate);

  it('writes the translation into elements and comments and follows its key', () => {
    const key = ko.observable('Back');
    const element = render(
      '<b data-bind="testText: [\'Common\', key()]"></b><!-- ko testText: ["A", "B"] --><!-- /ko -->',
      {
        key,
      },
    );
    // The binding reads `key()` itself, so it runs again and must replace "Common/Back", not add
    // to it.
    key('Next');
    expect(element.textContent).toBe('Common/NextA/B');
  });

  it.each([
    ["'text'", 'InvalidArgument: value must be an array'],
    ["['a']", 'InvalidArgument: value must have exactly 2 items'],
  ])('refuses %s', (value, message) => {
    // The kit puts its own words around an error from a binding; `toThrow` with a text asks only
    // that the message contains it.
    expect(() => render(`<b data-bind="testText: ${value}"></b>`, {})).toThrow(message);
  });
});
