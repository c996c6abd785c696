/*
 * Lets scripts search the legend and add layers or queries to it. Each operation pairs a check of
 * its arguments with a run function and a text for failures. Additions and the reading of entries
 * for a search go through one serial queue, so a search sees what earlier calls added, even when
 * nobody waited for them. A shared counter numbers the new entries of both kinds of addition, and
 * legend members are turned into items before they are handed to the script.
 */
import {
  checkThat,
  hasMethod,
  isAbsent,
  isObject,
  isPlainObject,
  type PlainObject,
} from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { cloneObject } from '../../kernel/objects';
import type { Pending } from '../../kernel/promises';
import { SerialQueue } from '../../kernel/queues';
import { isLegendGroup, type LegendMember } from '../../model/legends/legends';
import type { LayerConfig, LegendApi, LegendSearch, Query, QueryStyle } from '../contract/legend';
import { createMember } from '../members';
import { createOperations, later, refuseUnless, textAfter } from '../operations';
import { createLegendItem, type LegendRooms, priorities } from './items';
import { checkLayerConfig, describeEntry, describeLayers } from './layers';
import { findStyleFaults } from './style-schema';

type QueryEntryConfig = Parameters<LegendApi['addQuery']>[1];

const logger = getLogger('Legend');

function checkSearch(config: LegendSearch): void {
  checkThat(isPlainObject(config), 'config has to be an object');
  for (const key of ['id', 'name']) {
    // The empty array stands in for null or undefined, so a missing criterion passes the test
    // below.
    const value = config[key] ?? [];
    checkThat(typeof value === 'string' || Array.isArray(value), `${key} has to be a string or an array`);
  }
  checkThat(typeof (config.successOnEmpty ?? false) === 'boolean', 'successOnEmpty has to be a boolean');
}

/** Scripts used to pass the style itself. */
const isBareStyle = (config: unknown): boolean => isObject(config) && 'vector' in config;
/**
 * Wraps a bare style: { vector: 'red' } becomes { style: { vector: 'red' } }. Other values pass
 * through untouched, even undefined, which the check then refuses.
 */
const inCurrentForm = (config: QueryEntryConfig): QueryEntryConfig =>
  isBareStyle(config) ? { style: config as QueryStyle } : config;

function checkQueryEntry(query: Query, given: QueryEntryConfig): void {
  // This runs before it is known that the config is an object; isBareStyle tests that first, since
  // the in operator throws on primitives.
  if (isBareStyle(given)) {
    logger.warn(
      '[DEPRECATED] Query style object structure has changed. Now it should be inside config object e.g. config = { style: {} }',
    );
  }
  const config = inCurrentForm(given);
  checkThat(isObject(query), 'query has to be an object');
  checkThat(hasMethod(query, 'getDatasetModel'), 'query object is invalid');
  checkThat(isPlainObject(config), 'config has to be an object');
  const faults = isObject(config.style) ? findStyleFaults(config.style) : [];
  // The script is told just that the style is invalid, so the details go to the log.
  if (faults.length > 0) logger.warn('The style of a query has faults', faults);
  checkThat(faults.length === 0, 'style object is invalid');
}

export function createLegendApi(rooms: LegendRooms): LegendApi {
  const { models, workspace, lifetime } = rooms;
  const { activeLegendHandleMain: legend, nameProvider } = workspace;
  const operation = createOperations('Legend', lifetime, later);
  const toItems = (members: LegendMember[]) =>
    Promise.all(members.map((member) => createLegendItem(rooms, member)));
  /** Entries are added and looked for in the order of the calls. Their names, which services may give, are not waited for. */
  const turns = new SerialQueue();
  let count = 0;

  async function find({ id, name, successOnEmpty }: LegendSearch) {
    // Brings one value, a list or nothing to a flat list: 'd' gives ['d'], ['d', 'c'] stays as it
    // is, and null gives [].
    const ids: unknown[] = [id ?? []].flat();
    const names: unknown[] = [name ?? []].flat();
    // With neither id nor name every member matches. Otherwise one hit by id or by name is enough,
    // and the name, which may take time, is asked for last.
    const matches = async (member: LegendMember): Promise<boolean> =>
      isAbsent(id ?? name) ||
      ids.includes(member.getId()) ||
      (!isLegendGroup(member) && ids.includes(member.getOriginalId())) ||
      (!isAbsent(name) && names.includes(await nameProvider.getName(member)));

    const members = await turns.run(legend.getLegendEntries);
    // Positions are those in the whole legend, not among the matches, and must be set before the
    // items are made.
    for (const [position, member] of members.entries()) priorities.set(member, position);
    const matching = await Promise.all(members.map(matches));
    const legendItems = await toItems(members.filter((_, position) => matching[position]));
    // Groups are not filtered out earlier, so an empty list here means that nothing met the
    // criteria.
    refuseUnless(
      legendItems.length > 0 || successOnEmpty === true,
      'No legend items was found for given criteria',
    );
    return { legendItems };
  }

  async function append(describe: () => Pending<PlainObject[]>) {
    // The models load side by side, and the first insertion waits for them all: if one fails to
    // load, nothing is inserted.
    const entries = await turns.run(async () => {
      const assets = await describe();
      const entries = await Promise.all(
        assets.map((asset) => models.modelManager.getModel('legendEntry', asset)),
      );
      // One after the other, so that the legend keeps the order in which the layers were
      // described.
      for (const entry of entries) await legend.insertLegendEntry(entry);
      return entries;
    });
    return { legendItems: await toItems(entries), ids: entries.map((entry) => entry.getId()!) };
  }

  const failure = textAfter('Error while adding legend item: ');
  const operations: LegendApi = {
    find: operation({
      takes: 1,
      check: checkSearch,
      run: find,
      failure: textAfter('Error while legend item lookup: '),
    }),

    add: operation({
      takes: 1,
      check: checkLayerConfig,
      run(config: LayerConfig) {
        // Described before the turn is queued, so the numbers follow the order of the calls and
        // not the time at which each turn comes.
        const assets = describeLayers(config, () => ++count);
        return append(() => assets);
      },
      failure,
    }),

    addQuery: operation({
      takes: 2,
      check: checkQueryEntry,
      run(query: Query, config: QueryEntryConfig) {
        // The check brought the config into its current form just for itself, so it has to be done
        // again here.
        const { style, heightBounds } = cloneObject(inCurrentForm(config));
        const entry = describeEntry(++count, heightBounds, { name: query.getName(), style });
        // The dataset is fetched inside the turn: a slow one holds back later additions instead of
        // losing its place to them.
        return append(async () => [{ ...entry, dataset: await query.getDatasetModel().toAsset() }]);
      },
      failure,
    }),
  };
  return createMember('Legend', operations);
}
