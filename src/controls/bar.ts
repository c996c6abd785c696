import './bar.css';
import type { Observable } from 'rxjs';
import type { Lifetime } from '../kernel/lifetime';
import { ko } from '../view/kit';
import { escapeMarkup } from '../view/markup';
import type { ContainerItem, PluginConfig, View } from '../view/plugins';
import { WebgisBindingPlugin } from '../view/templates';

/** Columns of twelve, by the name of a page size: "xs" holds for all. */
type Columns = Readonly<Record<string, number>>;

export interface BarPluginConfig extends PluginConfig {
  readonly col: Columns;
  readonly offset?: Columns;
  /** Further classes of the cell. */
  readonly custom?: string;
}

/** Answers a customization script that adds to a bar. */
export interface BarReporter {
  success(callback: unknown, result: { readonly pluginDiv: Element }): void;
  fail(errback: unknown, message: string): void;
}

const barTemplate = `
<div class="row bar" data-bind="visible: isVisible, foreach: plugins">
  <div data-bind="class: $parent.classesOf(config), style: $parent.placeOf(config), webgisPlugin: $data"></div>
</div>`;

/** A row of views, which are shown and hidden with it. */
export class Bar extends WebgisBindingPlugin {
  readonly isVisible: ko.Observable<boolean>;
  protected readonly plugins = ko.observableArray<ContainerItem<BarPluginConfig>>();
  private reporter: BarReporter | undefined;

  constructor(plugins: readonly BarPluginConfig[], showOnStart = true) {
    super();
    this.isVisible = ko.observable(showOnStart);
    for (const config of plugins) this.add(config);
  }

  readonly render = (element: Element): void => {
    this.__addTemplateToElement(barTemplate, element);
    element.classList.add('container-fluid');
    ko.applyBindings(this, element);
  };

  readonly show = (): void => {
    this.isVisible(true);
    for (const { config } of this.plugins()) config.plugin.show?.();
  };

  readonly hide = (): void => {
    this.isVisible(false);
    for (const { config } of this.plugins()) config.plugin.hide?.();
  };

  readonly add = (config: BarPluginConfig | undefined, callback?: unknown, errback?: unknown): void => {
    const { reporter } = this;
    if (!config?.col) {
      reporter?.fail(errback, 'config.col required');
      return;
    }
    this.plugins.push({ config, callback: (pluginDiv) => reporter?.success(callback, { pluginDiv }) });
  };

  __initialize(reporter: BarReporter): void {
    this.logger.debug('Initializing jzt Bar API [BEGIN]');
    this.reporter = reporter;
    this.logger.debug('Initializing jzt Bar API [END]');
  }

  protected readonly classesOf = ({ col, offset = {}, custom = '' }: BarPluginConfig): string =>
    [
      ...Object.entries(col).map(([size, count]) => `col-${size}-${count}`),
      ...Object.entries(offset).map(([size, count]) => `offset-${size}-${count}`),
      custom,
    ].join(' ');

  /** Bars are as wide as the page and have few cells, so the layout for the smallest page serves all. */
  protected readonly placeOf = ({ col, offset }: BarPluginConfig) => ({
    '--columns': String(col.xs ?? 1),
    '--offset': String(offset?.xs ?? 0),
  });
}

/** What a cell of a bar shows: the first of an error, a text and an icon. */
export interface BarElement {
  readonly error?: string;
  readonly text?: string;
  /** Class names. */
  readonly icon?: readonly string[];
  readonly title?: string;
  readonly id?: string;
  /** Needs the id. */
  readonly clickHandler?: (event: MouseEvent) => void;
}

export class BarItemRenderer {
  /** One for each id: an icon that is rendered again must not answer twice. */
  private readonly clickHandlers = new Map<string, (event: MouseEvent) => void>();

  constructor(lifetime: Lifetime) {
    lifetime.listen(document, 'click', (event: MouseEvent) => {
      const anchor = (event.target as Element).closest?.('.smart-bar-menu-address');
      if (!anchor) return;
      event.preventDefault();
      this.clickHandlers.get(anchor.id)?.(event);
    });
  }

  /** Answers markup. */
  readonly render = ({ error, text, icon, title, id, clickHandler }: BarElement = {}): string => {
    if (error || text || !icon) return escapeMarkup(error || text || '');
    const anchor = Object.assign(document.createElement('a'), { className: 'smart-bar-menu-address' });
    anchor.append(Object.assign(document.createElement('i'), { className: icon.join(' ') }));
    if (title) anchor.title = title;
    if (id) anchor.id = id;
    // Without a handler it is only a picture, at which keys and screen readers need not stop.
    if (id && clickHandler) {
      anchor.href = '#';
      this.clickHandlers.set(id, clickHandler);
    }
    return anchor.outerHTML;
  };
}

const clickHandlerTemplate = `
<button type="button" class="click-handler plain-button" data-bind="click: onClick, attr: { 'aria-label': label }"></button>`;

/** A clear layer over the whole of its element that takes the taps. */
export class ClickHandler extends WebgisBindingPlugin<{ clicked: undefined }> {
  /** The label says what a tap does, for those who don't see what lies under the layer. */
  constructor(protected readonly label: string) {
    super();
  }

  readonly render = (element: Element): void => {
    this.__addTemplateToElement(clickHandlerTemplate, element);
    ko.applyBindings(this, element.lastElementChild!);
  };

  readonly onClick = (): void => void this.announce('clicked', undefined);
}

/** Shows the latest element of a stream. */
export const StreamObserver = (
  stream: Observable<BarElement | undefined>,
  renderer: BarItemRenderer,
  lifetime: Lifetime,
): View => ({
  render(element) {
    const content = Object.assign(document.createElement('span'), { className: 'bar-element' });
    element.append(content);
    lifetime.subscribe(stream, (description) => {
      content.innerHTML = renderer.render(description);
    });
  },
});

/** Several views in one place, the last one uppermost. */
export const Composite = (views: readonly View[]): View => ({
  render(element) {
    for (const view of views) view.render(element);
  },
});
