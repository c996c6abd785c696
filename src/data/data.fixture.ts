/*
 * Sets up a data context for tests and offers small helpers for features. Models are made from a
 * document, services and workspace from the models, and the data services from all three. Sources
 * become visible to lookups in the legend only after show has been awaited.
 */
import { lastValueFrom, toArray } from 'rxjs';
import { onTestFinished } from 'vitest';
import type { Platform } from '../device/platform';
import { Feature, Point, type Properties } from '../geo';
import { crsAssets, mapCrs } from '../geo/crs.fixture';
import type { PlainObject } from '../kernel/checks';
import { Lifetime } from '../kernel/lifetime';
import { SCHEMA_V10 } from '../model/document/schema-versions';
import { modelsOf } from '../model/models.fixture';
import type { FeatureSourceModel } from '../model/sources/source-kit';
import { createServices, type Services } from '../services';
import { createWorkspace } from '../workspace';
import { createData, type DataInputs } from './compose';
import type { Recordset } from './recordsets/recordset';

/**
 * Any input of createData can be given to replace the default one, while replacedServices swaps
 * single services and keeps the rest.
 */
interface ContextInputs extends Partial<DataInputs> {
  readonly platform?: Platform;
  readonly replacedServices?: Partial<Services>;
}

/** What tests ask: all rooms down to this one, over one document. */
export function createDataContext(
  document: PlainObject = {},
  { platform = {} as Platform, replacedServices, ...inputs }: ContextInputs = {},
) {
  const lifetime = new Lifetime();
  // Has to be called inside a running test, because the hook belongs to it.
  onTestFinished(() => lifetime.end());
  const client = { clientConfiguration: 'client', configurations: [{ id: 'client' }] };
  // The document is spread last, so a test can override any default. The clone keeps changes to
  // one document away from the shared assets.
  const whole = { schema: SCHEMA_V10, ...client, crses: structuredClone(crsAssets), ...document };
  const models = modelsOf(whole);
  const services = createServices({
    models,
    backendRestClient: () => Promise.reject(new Error('no backend')),
    qaptDataContractNamespace: 'urn:test',
  });
  // Gets the services as created: the replaced ones go to createData alone.
  const workspace = createWorkspace({ models, services, activeSearchHandleMain: { loadModel: () => {} } });
  const data = createData({
    models,
    services: { ...services, ...replacedServices },
    workspace,
    shell: { platform } as DataInputs['shell'],
    lifetime,
    ...inputs,
  });

  const describe = (reference: PlainObject | string) =>
    models.modelManager.getModel('featureSourceDescription', reference) as Promise<FeatureSourceModel>;
  /** Loads a legend with one entry for each description. */
  const show = async (...sources: (PlainObject | string)[]) => {
    // Entries and datasets are numbered, so the same description can be shown twice without an id
    // clash.
    const entries = sources.map((source, n) => ({
      id: `entry${n}`,
      dataset: { id: `set${n}`, sources: [source] },
    }));
    const legend = await models.modelManager.getModel('legend', { id: 'legend', entries });
    await workspace.activeLegendHandleMain.loadModel(legend);
  };
  return { models, services, workspace, data, lifetime, describe, show };
}

export const pointAt = (east: number, north = 0) => new Point(mapCrs('EPSG:3857'), [east, north]);

export const featureOf = (id: string, properties: Properties = {}) => new Feature(pointAt(0), properties, id);

/**
 * Collecting before taking the last value makes an empty recordset give an empty array instead of
 * a rejection.
 */
export const readAll = (recordset: Recordset): Promise<Feature[]> =>
  lastValueFrom(recordset.getRecords().pipe(toArray()));

export const idsOf = (features: readonly Feature[]) => features.map((feature) => feature.getId());
