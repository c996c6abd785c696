import './attributes-panel.css';
import type { Properties } from '../../geo';
import { isAbsent, isPlainObject } from '../../kernel/checks';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger, logFailure } from '../../kernel/logging';
import { isPromise } from '../../kernel/promises';
import type { AttributeMetadataModel, AutoFill } from '../../model/attributes/attributes';
import { ko } from '../../view/kit';
import { parseTemplate } from '../../view/markup';
import type { View } from '../../view/plugins';
import { type AutoFillResolvers, resolveAutoFill } from './auto-fill';
import { type AttributeAsset, type FieldHelper, TextFieldHelper } from './field-helpers';
import type { FieldKinds } from './field-kinds';

export interface AttributeWithMetadata {
  readonly metadata: AttributeMetadataModel;
  /** As it is stored. */
  readonly value: unknown;
}

/** By the attribute's name. */
export type AttributesWithMetadata = Readonly<Record<string, AttributeWithMetadata>>;

/** One attribute of the shown feature, as its template sees it. */
export interface FieldRecord<Metadata extends object = object> {
  readonly attributeKey: string;
  readonly autoFill: AutoFill | undefined;
  readonly index: number | undefined;
  readonly isReadOnly: boolean | undefined;
  readonly isRequired: boolean;
  /** What the helper's `getMetadata` answered. */
  readonly metadata: Metadata;
  readonly title: string;
  /** The panel's prefix and the attribute's kind, such as "read-date". */
  readonly type: string;
  /** As it is shown. Whoever writes it changes the feature's property. */
  readonly value: ko.Observable<unknown>;
  /** The value is still being looked up. */
  readonly isPending: ko.Observable<boolean>;
  readonly fieldHelper: FieldHelper;
  /** The template of its kind. */
  readonly nodes: readonly Node[];
}

/** What holds the list, and hands it one feature after the other. */
export interface AttributesHost {
  readonly attributesWithMetadata: ko.Observable<AttributesWithMetadata>;
  /** Hears of each changed field, in its stored form. */
  readonly onPropertiesChangedHandler?: (properties: Properties) => void;
  /** Receives the value of each field, by the attribute's name. */
  readonly validatedAttributes: ko.Observable<Record<string, ko.Observable<unknown>>>;
}

export interface AttributesPanelInputs {
  readonly fieldKinds: FieldKinds;
  readonly autoFillResolvers: AutoFillResolvers;
  /** "read" shows what is stored; with any other, attributes get their automatic values. */
  readonly typePrefix: string;
  readonly host: AttributesHost;
  readonly lifetime: Lifetime;
}

const template = `
<div class="editable-attributes-panel">
  <div class="attributes-list-fieldset" role="list" data-bind="foreach: attributeCollection">
    <div class="field-text editable-attributes-list-item-row" role="listitem" dir="auto" data-bind="attr: { 'data-type': type }">
      <div class="editable-attributes-list-item-name" data-bind="text: title"></div>
      <!-- ko template: { nodes: nodes } --><!-- /ko -->
    </div>
  </div>
</div>`;

const logger = getLogger('AttributesPanel');

/** Lists the attributes of one feature, each in the field of its kind. One that fails costs only its own value. */
export class AttributesPanel implements View {
  /** By their index. Those without one follow, in the order in which they were given. */
  readonly attributeCollection = ko.observableArray<FieldRecord>();
  private readonly parsedTemplates = new Map<string, Node[]>();
  /** Ends when another feature is to be shown, so that nothing late of the former one has any effect. */
  private shown: Lifetime | undefined;

  constructor(private readonly inputs: AttributesPanelInputs) {
    const show = (attributes: AttributesWithMetadata) =>
      void this.showFields(attributes).catch(logFailure(logger, 'Showing the attributes'));
    const subscription = inputs.host.attributesWithMetadata.subscribe(show);
    inputs.lifetime.add(() => subscription.dispose());
    show(inputs.host.attributesWithMetadata());
  }

  readonly render = (element: Element): void => {
    element.append(parseTemplate(template));
    ko.applyBindings(this, element);
  };

  /** Services also answer with lists and records. */
  readonly textOf = (value: unknown): string =>
    Array.isArray(value) || isPlainObject(value) ? JSON.stringify(value) : String(value ?? '');

  private async showFields(attributes: AttributesWithMetadata): Promise<void> {
    this.shown?.end();
    const shown = this.inputs.lifetime.child();
    this.shown = shown;
    const fields = await Promise.all(
      Object.entries(attributes).map(([key, attribute]) => this.prepare(key, attribute, shown)),
    );
    if (shown.hasEnded) return;
    fields.sort((a, b) => (a.index ?? Number.MAX_VALUE) - (b.index ?? Number.MAX_VALUE));
    this.inputs.host.validatedAttributes(
      Object.fromEntries(fields.map((field) => [field.attributeKey, field.value])),
    );
    this.attributeCollection(fields);
  }

  private async prepare(
    key: string,
    attribute: AttributeWithMetadata,
    shown: Lifetime,
  ): Promise<FieldRecord> {
    const { fieldKinds, autoFillResolvers, typePrefix, host } = this.inputs;
    const warn = (error: unknown) => logger.warn(`The attribute "${key}" cannot be shown`, error);
    let asset: AttributeAsset = { type: 'text' };
    try {
      asset = await attribute.metadata.toAsset();
      const helper = (fieldKinds[asset.type] ?? fieldKinds.text).createHelper(asset, attribute.metadata);
      const report = (displayed: unknown) => {
        if (!shown.hasEnded) host.onPropertiesChangedHandler?.({ [key]: helper.readValue(displayed) });
      };
      const autoFill = typePrefix === 'read' ? undefined : asset.autoFill;
      const initial = isAbsent(autoFill)
        ? attribute.value
        : await resolveAutoFill(autoFill, autoFillResolvers);
      if (!Object.is(initial, attribute.value)) report(initial);

      const field = this.createField(key, asset, helper);
      const fill = (displayed: unknown) => {
        field.value(displayed);
        field.value.subscribe(report);
      };
      const displayed = helper.writeValue(initial);
      if (isPromise(displayed)) {
        field.isPending(true);
        displayed.then(fill, warn).finally(() => field.isPending(false));
      } else {
        fill(displayed);
      }
      return field;
    } catch (error) {
      warn(error);
      // As an empty text, whatever its kind: an empty check box would say "no".
      return this.createField(key, { ...asset, type: 'text' }, TextFieldHelper);
    }
  }

  private createField(attributeKey: string, asset: AttributeAsset, fieldHelper: FieldHelper): FieldRecord {
    const { fieldKinds, typePrefix } = this.inputs;
    return {
      attributeKey,
      autoFill: asset.autoFill,
      index: asset.index,
      isReadOnly: asset.isReadOnly,
      isRequired: asset.isRequired ?? false,
      metadata: fieldHelper.getMetadata(),
      title: asset.title ?? attributeKey,
      type: `${typePrefix}-${asset.type}`,
      value: ko.observable<unknown>(),
      isPending: ko.observable(false),
      fieldHelper,
      nodes: this.nodesOf((fieldKinds[asset.type] ?? fieldKinds.text).template),
    };
  }

  private nodesOf(fieldTemplate: string): Node[] {
    const nodes = this.parsedTemplates.get(fieldTemplate) ?? [...parseTemplate(fieldTemplate).childNodes];
    this.parsedTemplates.set(fieldTemplate, nodes);
    return nodes;
  }
}
