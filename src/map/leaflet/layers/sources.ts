import type { FeatureSourceModel } from '../../../model/sources/source-kit';
import type { CrsAwareCluster } from '../../display/clusters';

/** What layers read of the feature sources behind a cluster. */

interface LayerSource extends FeatureSourceModel {
  getLayerName(): Promise<string | undefined>;
}

/** The sources of all legend entries, in their order. */
export async function getSources(cluster: CrsAwareCluster): Promise<LayerSource[]> {
  const sources = cluster.getLegendEntries().map(async (entry) => (await entry.getDataset()).getSources());
  return (await Promise.all(sources)).flat() as LayerSource[];
}

/** Some layers show one legend entry alone. Clustering gives them no more. */
export function checkHasOneEntry(
  cluster: CrsAwareCluster,
  message = 'Provided cluster does not have any legend entry (it is null or empty). This is wrong (it should not happen)',
): void {
  if (cluster.getLegendEntries().length !== 1) throw new Error(message);
}

export async function getOnlySource(
  cluster: CrsAwareCluster,
  message = 'The only dataset in the cluster should have exactly one feature source description. Other cases are not supported now',
): Promise<LayerSource> {
  const [source, ...others] = await getSources(cluster);
  if (source === undefined || others.length > 0) throw new Error(message);
  return source;
}
