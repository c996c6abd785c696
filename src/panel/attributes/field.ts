import { LatestRun } from '../../kernel/latest-run';
import { getLogger } from '../../kernel/logging';
import { isPromise } from '../../kernel/promises';
import type { AutoFill } from '../../model/attributes/attributes';
import { ko } from '../../view/kit';
import { isValidated } from '../../view/validation';
import type { AttributeAsset, FieldHelper } from './field-helpers';

export interface FieldInputs {
  readonly attributeKey: string;
  readonly asset: AttributeAsset;
  readonly typePrefix: string;
  readonly fieldHelper: FieldHelper;
  readonly nodes: readonly Node[];
  readonly stored: unknown;
  /** The stored value is a pending edit. */
  readonly isEdited: boolean;
  /** What the field showed of an edit that breaks a rule. */
  readonly refused?: unknown;
  /** Hears of each change, in its stored form, also when the field has left the page. */
  readonly onChange: (stored: unknown, refused: unknown) => void;
  readonly waitFor: (work: Promise<unknown>) => void;
}

const logger = getLogger('AttributesPanel');

/** One attribute of one feature, as its template sees it. Making it fails when its helper refuses the stored value. */
export class FieldRecord<Metadata extends object = object> {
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
  readonly value = ko.observable<unknown>();
  /** The value is still being looked up. */
  readonly isPending = ko.observable(false);
  /** The value is not the source's own. */
  readonly isEdited: ko.Observable<boolean>;
  readonly fieldHelper: FieldHelper;
  /** The template of its kind. */
  readonly nodes: readonly Node[];
  /** Lets accepting wait for work that ends by writing the value. */
  readonly waitFor: (work: Promise<unknown>) => void;

  /** What the field was filled from. */
  private stored: unknown;
  private isFilling = false;
  private readonly changes = new LatestRun();

  constructor(private readonly inputs: FieldInputs) {
    const { attributeKey, asset, fieldHelper } = inputs;
    this.attributeKey = attributeKey;
    this.autoFill = asset.autoFill;
    this.index = asset.index;
    this.isReadOnly = asset.isReadOnly;
    this.isRequired = asset.isRequired ?? false;
    this.metadata = fieldHelper.getMetadata() as Metadata;
    this.title = asset.title ?? attributeKey;
    this.type = `${inputs.typePrefix}-${asset.type}`;
    this.isEdited = ko.observable(inputs.isEdited);
    this.fieldHelper = fieldHelper;
    this.nodes = inputs.nodes;
    this.waitFor = inputs.waitFor;
    this.stored = inputs.stored;
    this.fill();
    this.value.subscribe((displayed) => this.isFilling || this.report(displayed));
  }

  /** Replaces the stored value, as a change, but never an edit. */
  async takeAutomaticValue(automatic: unknown): Promise<void> {
    const displayed = await this.fieldHelper.writeValue(automatic);
    if (this.isEdited() || Object.is(automatic, this.stored)) return;
    // No item of the enumeration has it.
    if ('getItems' in this.fieldHelper && this.fieldHelper.isEmpty(displayed)) return;
    this.stored = automatic;
    this.value(displayed);
  }

  private fill(): void {
    const displayed = this.inputs.refused ?? this.fieldHelper.writeValue(this.stored);
    if (isPromise(displayed)) void this.fillLater(displayed);
    else this.value(displayed);
  }

  private async fillLater(lookup: Promise<unknown>): Promise<void> {
    this.isPending(true);
    const found = await lookup.catch((error) => {
      logger.warn(`The attribute "${this.attributeKey}" is shown as it is stored`, error);
      return this.stored;
    });
    // The user was quicker.
    if (!this.isPending()) return;
    this.isFilling = true;
    this.value(found);
    this.isFilling = false;
    this.isPending(false);
  }

  private report(displayed: unknown): void {
    const isLatest = this.changes.begin();
    this.isPending(false);
    this.isEdited(true);
    // The value's own error follows only after this subscriber.
    const isValid = !isValidated(this.value) || this.value.rules().every((rule) => rule.isValid(displayed));
    const tell = (stored: unknown): void => {
      if (isLatest()) this.inputs.onChange(stored, isValid ? undefined : (displayed ?? null));
    };
    const stored = this.fieldHelper.readValue(displayed, this.stored);
    if (isPromise(stored)) this.waitFor(stored.then(tell));
    else tell(stored);
  }
}
