import { checkThat } from '../../kernel/checks';

const allowed = String.raw`[\w ~@#$^*()+=:[\]/{}|\\,.?-]`;
/** Of the local name, only the first character is looked at. */
const form = new RegExp(`^\\{${allowed}*\\}${allowed}`);

export const checkFormOfFeatureClassId = (featureClassId: unknown): void =>
  checkThat(
    typeof featureClassId === 'string' && form.test(featureClassId),
    'featureClassId must be an existing feature class identifier in format: {namespace}localName',
  );
