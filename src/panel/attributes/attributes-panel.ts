import './attributes-panel.css';
import type { FeatureReference } from '../../data';
import type { Properties } from '../../geo';
import { isAbsent } from '../../kernel/checks';
import type { Translator } from '../../kernel/contracts';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger, logFailure } from '../../kernel/logging';
import type { AttributeMetadataModel } from '../../model/attributes/attributes';
import { ko } from '../../view/kit';
import { parseTemplate } from '../../view/markup';
import type { View } from '../../view/plugins';
import { isValidated, ruleExtender, showErrors } from '../../view/validation';
import { type AutoFillResolvers, resolveAutoFill } from './auto-fill';
import { FieldRecord } from './field';
import { type AttributeAsset, type FieldHelper, TextFieldHelper, textOf } from './field-helpers';
import type { FieldKinds } from './field-kinds';
import { inputValidator } from './input-validator';

export interface AttributeWithMetadata {
  readonly metadata: AttributeMetadataModel;
  /** As it is stored. */
  readonly value: unknown;
  /** The value is a pending edit. */
  readonly isEdited?: boolean;
  /** What its field showed of an edit that breaks a rule. */
  readonly refused?: unknown;
  /** Whose attribute it is. */
  readonly featureReference?: FeatureReference;
}

/** By the attribute's name. */
export type AttributesWithMetadata = Readonly<Record<string, AttributeWithMetadata>>;

export interface PropertiesChange {
  /** The feature whose field it came from, which need not be the shown one. */
  readonly featureReference: FeatureReference | undefined;
  /** In their stored form. */
  readonly properties: Properties;
  /**
   * What the field shows where that breaks a rule, else undefined. It is recorded too, so that it is still there when
   * the user comes back to it.
   */
  readonly refused: unknown;
}

/** What holds the list, and hands it one feature after the other. */
export interface AttributesHost {
  readonly attributesWithMetadata: ko.Observable<AttributesWithMetadata>;
  readonly onPropertiesChangedHandler?: (change: PropertiesChange) => void;
  /** Receives the value of each field, by the attribute's name. */
  readonly validatedAttributes: ko.Observable<Record<string, ko.Observable<unknown>>>;
  /** Hears of work that will end in a change. */
  readonly waitFor: (work: Promise<unknown>) => void;
}

export interface AttributesPanelInputs {
  readonly fieldKinds: FieldKinds;
  readonly autoFillResolvers: AutoFillResolvers;
  /** "read" shows what is stored; with any other, attributes get their automatic values and are validated. */
  readonly typePrefix: string;
  readonly i18nCore: Translator;
  readonly host: AttributesHost;
  readonly lifetime: Lifetime;
}

/** An input shows its own error. This does it for a field that has none, such as a photo. */
ko.bindingHandlers.fieldError = {
  init(element: Element, valueAccessor) {
    const value = valueAccessor();
    if (isValidated(value) && !element.parentElement?.querySelector('.help-block'))
      showErrors(element, value);
  },
};

const template = `
<div class="editable-attributes-panel">
  <div class="attributes-list-fieldset" role="list" data-bind="foreach: attributeCollection">
    <div class="field-text editable-attributes-list-item-row" role="listitem" dir="auto" data-bind="attr: { 'data-type': type }">
      <div class="editable-attributes-list-item-name" data-bind="text: title"></div>
      <!-- ko template: { nodes: nodes } --><!-- /ko -->
      <span hidden data-bind="fieldError: value"></span>
    </div>
  </div>
</div>`;

const logger = getLogger('AttributesPanel');

/** Lists the attributes of one feature, each in the field of its kind. One that fails is shown as it is stored. */
export class AttributesPanel implements View {
  /** By their index. Those without one follow, in the order in which they were given. */
  readonly attributeCollection = ko.observableArray<FieldRecord>();
  readonly textOf = textOf;
  private readonly parsedTemplates = new Map<string, Node[]>();
  private shown: AttributesWithMetadata = {};

  constructor(private readonly inputs: AttributesPanelInputs) {
    const show = (attributes: AttributesWithMetadata) =>
      void this.showFields(attributes).catch(logFailure(logger, 'Showing the attributes'));
    const subscription = inputs.host.attributesWithMetadata.subscribe(show);
    inputs.lifetime.add(() => {
      subscription.dispose();
      this.shown = {};
    });
    show(inputs.host.attributesWithMetadata());
  }

  readonly render = (element: Element): void => {
    element.append(parseTemplate(template));
    ko.applyBindings(this, element);
  };

  private async showFields(attributes: AttributesWithMetadata): Promise<void> {
    this.shown = attributes;
    this.list([]);
    const fields = await Promise.all(
      Object.entries(attributes).map(([key, attribute]) => this.prepare(key, attribute)),
    );
    if (this.shown !== attributes) return;
    this.list(fields.sort((a, b) => (a.index ?? Number.MAX_VALUE) - (b.index ?? Number.MAX_VALUE)));
    if (this.inputs.typePrefix === 'read') return;
    for (const field of fields) {
      this.fillAutomatically(field).catch((error) =>
        logger.warn(`The attribute "${field.attributeKey}" gets no automatic value`, error),
      );
    }
  }

  private list(fields: FieldRecord[]): void {
    this.inputs.host.validatedAttributes(
      Object.fromEntries(fields.map((field) => [field.attributeKey, field.value])),
    );
    this.attributeCollection(fields);
  }

  /** No other field waits for it: the user's name comes only when there is a user. */
  private async fillAutomatically(field: FieldRecord): Promise<void> {
    if (isAbsent(field.autoFill) || field.isEdited()) return;
    const automatic = await resolveAutoFill(field.autoFill, this.inputs.autoFillResolvers);
    if (!isAbsent(automatic) && this.isListed(field)) await field.takeAutomaticValue(automatic);
  }

  private isListed(field: FieldRecord): boolean {
    return !this.inputs.lifetime.hasEnded && this.attributeCollection().includes(field);
  }

  /** What fails stands as a text, whatever its kind: an empty check box would say "no". */
  private async prepare(key: string, attribute: AttributeWithMetadata): Promise<FieldRecord> {
    const { fieldKinds } = this.inputs;
    let asset: AttributeAsset = { type: 'text' };
    let helper: FieldHelper | undefined;
    try {
      asset = await attribute.metadata.toAsset();
      helper = (fieldKinds[asset.type] ?? fieldKinds.text).createHelper(asset, attribute.metadata);
      return this.createField(key, attribute, asset, helper);
    } catch (error) {
      logger.warn(`The attribute "${key}" is shown as it is stored`, error);
      // A faulty value can be mended here, a faulty definition cannot.
      const isReadOnly = helper === undefined || asset.isReadOnly === true;
      return this.createField(key, attribute, { ...asset, type: 'text', isReadOnly }, TextFieldHelper);
    }
  }

  private createField(
    attributeKey: string,
    { value: stored, isEdited = false, refused, featureReference }: AttributeWithMetadata,
    asset: AttributeAsset,
    fieldHelper: FieldHelper,
  ): FieldRecord {
    const { fieldKinds, typePrefix, i18nCore, host, lifetime } = this.inputs;
    const field: FieldRecord = new FieldRecord({
      attributeKey,
      asset,
      typePrefix,
      fieldHelper,
      nodes: this.nodesOf((fieldKinds[asset.type] ?? fieldKinds.text).template),
      stored,
      isEdited,
      refused,
      waitFor: host.waitFor,
      onChange: (changed, refused) => {
        if (lifetime.hasEnded) return;
        host.onPropertiesChangedHandler?.({
          featureReference,
          properties: { [attributeKey]: changed },
          refused,
        });
        const change = { value: changed, refused, isEdited: true };
        if (!this.isListed(field)) host.waitFor(this.showLateChange(attributeKey, change, featureReference));
      },
    });
    if (typePrefix === 'read') return field;
    for (const rule of inputValidator(field, asset, i18nCore)) {
      ruleExtender(rule)(field.value).isErrorShown(isEdited);
    }
    return field;
  }

  /** The user may have come back to the feature while a file was being copied into its former field. */
  private async showLateChange(
    key: string,
    change: Omit<AttributeWithMetadata, 'metadata'>,
    owner: FeatureReference | undefined,
  ): Promise<void> {
    const { shown } = this;
    const attribute = shown[key];
    if (!attribute?.featureReference?.equals(owner)) return;
    const renewed = await this.prepare(key, { ...attribute, ...change });
    if (this.shown !== shown) return;
    this.list(this.attributeCollection().map((field) => (field.attributeKey === key ? renewed : field)));
  }

  private nodesOf(fieldTemplate: string): Node[] {
    const nodes = this.parsedTemplates.get(fieldTemplate) ?? [...parseTemplate(fieldTemplate).childNodes];
    this.parsedTemplates.set(fieldTemplate, nodes);
    return nodes;
  }
}
