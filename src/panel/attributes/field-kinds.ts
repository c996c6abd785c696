import type { Feature } from '../../geo';
import type { AttributeMetadataModel } from '../../model/attributes/attributes';
import type { EnumerationItemsProvider } from './enumeration-items';
import {
  type AttributeAsset,
  BooleanFieldHelper,
  DateFieldHelper,
  DateTimeFieldHelper,
  DynamicEnumerationFieldHelper,
  EnumerationFieldHelper,
  type FieldHelper,
  TextFieldHelper,
} from './field-helpers';

/** How the attributes of one kind are shown. */
export interface FieldKind {
  /** What follows the field's title. It is bound to the field's record. */
  readonly template: string;
  /** Called for each field of each shown feature. A failure leaves that field empty. */
  createHelper(asset: AttributeAsset, attribute: AttributeMetadataModel): FieldHelper;
}

/** By the attribute's type. A type that has no row is shown as text. */
export interface FieldKinds {
  readonly text: FieldKind;
  readonly [type: string]: FieldKind | undefined;
}

export type MediaType = 'photo' | 'signature' | 'video' | 'audio' | 'attachment';

export interface ReadFieldKindInputs {
  readonly featuresPanelViewModel: { getCurrentFeature(): Feature | undefined };
  readonly enumerationItemsProvider: Pick<EnumerationItemsProvider, 'getEnumerationKeyValuePairs'>;
  /** The kinds whose values refer to files. */
  readonly mediaKinds: Readonly<Partial<Record<MediaType, FieldKind>>>;
}

const textTemplate = `
<div class="readonly-attributes-list-item-value" dir="auto" data-bind="text: $parent.textOf(value()), css: { pending: isPending }"></div>`;

const booleanTemplate = `
<div class="checkbox-container">
  <input type="checkbox" disabled data-bind="checked: value, attr: { 'aria-label': title }" />
</div>`;

const asText = (createHelper: FieldKind['createHelper']): FieldKind => ({
  template: textTemplate,
  createHelper,
});

/** The fields of the panel that only reads. */
export function createReadFieldKinds({
  featuresPanelViewModel,
  enumerationItemsProvider,
  mediaKinds,
}: ReadFieldKindInputs): FieldKinds {
  return {
    // Also for "number", "textAutocomplete" and "time".
    text: asText(() => TextFieldHelper),
    boolean: { template: booleanTemplate, createHelper: BooleanFieldHelper },
    date: asText(DateFieldHelper),
    datetime: asText(DateTimeFieldHelper),
    enumeration: asText(EnumerationFieldHelper),
    dynamicEnumeration: asText((asset) =>
      DynamicEnumerationFieldHelper(asset, (checked) =>
        enumerationItemsProvider.getEnumerationKeyValuePairs(
          featuresPanelViewModel.getCurrentFeature()!,
          checked,
        ),
      ),
    ),
    ...mediaKinds,
  };
}
