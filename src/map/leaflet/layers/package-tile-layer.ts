/*
 * Reads map tiles from a table in an SQLite database and hands them to the tile matrix layer as
 * data addresses. The creator first has the cluster described as a tile matrix set with a table
 * name, then checks the path of the database, and joins both in a layer. From there each tile is
 * looked up by its matrix, column and row when its address is asked for.
 */
import type L from 'leaflet';
import { type DatabaseOpener, quoteIdentifier } from '../../../data';
import { checkIfIsNonEmptyString } from '../../../kernel/checks';
import { errorText } from '../../../kernel/errors';
import { getLogger } from '../../../kernel/logging';
import type { TableRecord } from '../../../services';
import type { LayerCreator } from '../../display/legend-display';
import type { PictureLayerOptions } from './picture-layer';
import type { Tile } from './tile-grid';
import {
  describeTiledLayer,
  type TileMatrixInputs,
  TileMatrixLayer,
  type TileMatrixSet,
} from './tile-matrix-layer';

interface TileTable {
  readonly dbManager: DatabaseOpener;
  readonly path: string;
  readonly name: string;
}

const logger = getLogger('Map2DGpkgTileLayer');

/** The tiles of a GeoPackage on the device. */
class Map2DGpkgTileLayer extends TileMatrixLayer {
  constructor(
    private readonly table: TileTable,
    set: TileMatrixSet,
    options: PictureLayerOptions,
  ) {
    super(set, options);
  }

  /**
   * A tile without a record or without data gives undefined, whereas a failed read is logged and
   * rejects, which keeps the two cases apart.
   */
  protected async getTileUrl({ matrix, column, row }: Tile): Promise<string | undefined> {
    const { dbManager, path, name } = this.table;
    try {
      const database = await dbManager.openDatabase(path);
      // A table name cannot be bound as a parameter, so it is quoted into the text. The values
      // follow the order of the question marks, row before column.
      const [tile] = await database.select(
        `SELECT tile_data FROM ${quoteIdentifier(name)} WHERE tile_row = ? AND tile_column = ? AND zoom_level = ?`,
        [row, column, matrix.identifier],
      );
      // Browsers know the other formats of a package by their bytes.
      return tile?.tile_data ? `data:image/png;base64,${tile.tile_data}` : undefined;
    } catch (error) {
      logger.error(`Cannot get tile url: ${errorText(error)}`);
      throw error;
    }
  }
}

export const gpkgTileLayerCreator =
  (inputs: TileMatrixInputs, dbManager: DatabaseOpener): LayerCreator<L.Layer> =>
  async (cluster) => {
    const { set, name } = await describeTiledLayer<TableRecord>(cluster, inputs);
    const path = cluster.service!.connectionString;
    checkIfIsNonEmptyString('connectionString', path);
    const options = { minZoom: 0, maxZoom: 25, opacity: cluster.opacity };
    return {
      displayed: true,
      layer: new Map2DGpkgTileLayer({ dbManager, path, name }, set, options),
      type: 'gpkg',
    };
  };
