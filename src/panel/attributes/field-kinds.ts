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
  NumberFieldHelper,
  TextFieldHelper,
} from './field-helpers';

/** How the attributes of one kind are shown. */
export interface FieldKind {
  /** What follows the field's title. It is bound to the field's record. */
  readonly template: string;
  /** Called for each field of each shown feature. When it fails, the stored value stands as a read-only text. */
  createHelper(asset: AttributeAsset, attribute: AttributeMetadataModel): FieldHelper;
}

/** By the attribute's type. A type that has no row is shown as text. */
export interface FieldKinds {
  readonly text: FieldKind;
  readonly [type: string]: FieldKind | undefined;
}

export type MediaType = 'photo' | 'signature' | 'video' | 'audio' | 'attachment';

/** What the helper of a dynamic enumeration needs of its panel. */
export interface LookupInputs {
  readonly featuresPanelViewModel: { getCurrentFeature(): Feature | undefined };
  readonly enumerationItemsProvider: Pick<EnumerationItemsProvider, 'getEnumerationKeyValuePairs'>;
}

/** The helpers of the kinds that hold no file, whatever templates a panel gives them. */
export const createFieldHelpers = ({ featuresPanelViewModel, enumerationItemsProvider }: LookupInputs) =>
  ({
    text: () => TextFieldHelper,
    textAutocomplete: () => TextFieldHelper,
    time: () => TextFieldHelper,
    number: () => NumberFieldHelper,
    boolean: BooleanFieldHelper,
    date: DateFieldHelper,
    datetime: DateTimeFieldHelper,
    enumeration: EnumerationFieldHelper,
    dynamicEnumeration(asset: AttributeAsset) {
      // An edit may ask for the items when the page has been turned.
      const feature = featuresPanelViewModel.getCurrentFeature()!;
      return DynamicEnumerationFieldHelper(asset, (checked) =>
        enumerationItemsProvider.getEnumerationKeyValuePairs(feature, checked),
      );
    },
  }) satisfies Record<string, FieldKind['createHelper']>;

const textTemplate = `
<div class="readonly-attributes-list-item-value" dir="auto" data-bind="text: $parent.textOf(value()), css: { pending: isPending }"></div>`;

const booleanTemplate = `
<div class="checkbox-container">
  <input type="checkbox" disabled data-bind="checked: value, attr: { 'aria-label': title }" />
</div>`;

/** The fields of the panel that only reads, apart from the media. */
export function createReadFieldKinds(inputs: LookupInputs): FieldKinds {
  const { text, boolean, ...others } = createFieldHelpers(inputs);
  const asText = (createHelper: FieldKind['createHelper']) => ({ template: textTemplate, createHelper });
  return {
    ...Object.fromEntries(Object.entries(others).map(([type, createHelper]) => [type, asText(createHelper)])),
    text: asText(text),
    boolean: { template: booleanTemplate, createHelper: boolean },
  };
}
