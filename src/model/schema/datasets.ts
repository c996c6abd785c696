import { choice, closed, listOf, ref, text } from './authoring';
import { wfsFeatureTypeFsd } from './sources';

export const dataset = closed({ id: text, sources: listOf(text) }, { description: text });

export const joinSourceFsd = closed(
  { id: text, source: ref({ wfsFeatureTypeFsd }), joinAttribute: text },
  { type: choice('join') },
);
/** Joins are defined, but not among the kinds that a document's list of descriptions admits. */
export const joinFsd = closed(
  { type: choice('join'), id: text },
  { leftSource: ref({ joinSourceFsd }), rightSource: ref({ joinSourceFsd }) },
);
