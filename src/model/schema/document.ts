/*
 * Joins the definitions of the sibling modules and the root record into one schema, and derives
 * the static type of a configuration document from that same root. The modules are spread into one
 * object, so if two of them exported the same name, the later one would replace the earlier. The
 * root's own members are spread beside the definitions, which is where createCheck looks up each
 * reference.
 */
import { SCHEMA_BASE } from '../document/schema-versions';
import * as application from './application';
import { anyOf, closed, idOr, listOf, oneOf, ref, refs, type Schema, text, type ValueOf } from './authoring';
import * as capabilities from './capabilities';
import * as datasets from './datasets';
import * as featureMetadata from './feature-metadata';
import * as filters from './filters';
import * as legends from './legends';
import * as maps from './maps';
import * as serviceMetadata from './service-metadata';
import * as services from './services';
import * as sources from './sources';
import * as styles from './styles';

/**
 * Every constant that these files export is a definition under its own name. Those of `services`, `sources` and
 * `service-metadata` are also the kinds that the document's lists of these records admit.
 */
const definitions = {
  ...application,
  ...capabilities,
  ...datasets,
  ...featureMetadata,
  ...filters,
  ...legends,
  ...maps,
  ...serviceMetadata,
  ...services,
  ...sources,
  ...styles,
};

/**
 * Taken out by name so that the shorthand in ref and refs passes on the definition's name with its
 * schema; a renamed local would name a definition that does not exist.
 */
const {
  attributeBasedVectorStyle,
  cameraPosition,
  clientConfiguration,
  crs,
  customConfiguration,
  dataset,
  featureStyle,
  featureTypes,
  filter,
  includePropertyValueStyle,
  legend,
  mapComposition,
  operationsMetadata,
  qaptLayersMetadata,
  searchable,
  staticVectorStyle,
  synchronizationItem,
  wmsLayersMetadata,
  wmtsLayersMetadata,
  workspace,
} = definitions;

/**
 * Either a text or a style in place. For a record with radius 0 the text is ruled out by its type,
 * and of the remaining kinds the one with the fewest faults is told: radius must be more than 0.
 */
const vectorStyle = oneOf(
  text,
  ...refs({ staticVectorStyle, attributeBasedVectorStyle, includePropertyValueStyle }),
);

/**
 * Members of the first map must be present, those of the second may be left out, and others are
 * refused. Layers metadata is matched with anyOf because one record with id, title, name, crs and
 * layers can fit both the wms and the qapt kind, which oneOf would report as a fault.
 */
const document = closed(
  {
    appName: text,
    startingWorkspaceId: text,
    clientConfiguration: idOr(ref({ clientConfiguration })),
    workspaces: listOf(ref({ workspace })),
    mapCompositions: listOf(ref({ mapComposition })),
    legends: listOf(ref({ legend })),
    cameraPositions: listOf(ref({ cameraPosition })),
    datasets: listOf(ref({ dataset })),
    featureSourceDescriptions: listOf(oneOf(...refs(sources))),
    services: listOf(oneOf(...refs(services))),
  },
  {
    schema: text,
    configurations: listOf(ref({ clientConfiguration })),
    searchables: listOf(ref({ searchable })),
    servicesMetadata: listOf(oneOf(...refs(serviceMetadata))),
    synchronization: listOf(ref({ synchronizationItem })),
    operationsMetadata: listOf(ref({ operationsMetadata })),
    layersMetadata: listOf(anyOf(...refs({ wmsLayersMetadata, qaptLayersMetadata, wmtsLayersMetadata }))),
    featureTypes: listOf(ref({ featureTypes })),
    crses: listOf(ref({ crs })),
    customConfigurations: listOf(ref({ customConfiguration })),
    filters: listOf(ref({ filter })),
    staticVectorStyles: listOf(ref({ staticVectorStyle })),
    featureStyles: listOf(ref({ featureStyle })),
    applicationApiCustomConfigurationId: text,
    // Each of these takes the place of the development file's setting.
    activeMode: idOr(closed({ id: text, name: text })),
    defaultStyle: vectorStyle,
    defaultSelectionStyle: vectorStyle,
    positionIndicatorStyle: vectorStyle,
    editingStyle: vectorStyle,
    measurementStyle: vectorStyle,
  },
);

/**
 * Inferred from the schema, so a member added above appears here too.
 */
export type ConfigurationDocument = ValueOf<typeof document>;

/** The form of the configuration document, as one JSON Schema of draft 4. */
export const configurationSchema = {
  $schema: 'http://json-schema.org/draft-04/schema#',
  id: `${SCHEMA_BASE}/webgis/coreSchema`,
  ...document,
  definitions,
} satisfies Schema & { $schema: string; id: string };
