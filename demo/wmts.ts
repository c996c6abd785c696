/*
 * Answers WMTS requests for capabilities and tiles, with parameters given as key and value pairs.
 * Two grids are the source for everything: the tile matrices are derived from them once, on
 * loading, and serve both the capabilities and the checks on a tile request. A tile is then drawn
 * as an ordinary picture of the box it covers. Faults are answered with a report that names the
 * offending parameter.
 */
import { type Layer, rootLayer } from './map/layers';
import { drawPicture } from './map/pictures';
import { mercator, systems } from './map/planes';
import { type Answer, escapeXml, type Service } from './service';

/**
 * A pyramid of tiles that share one upper left corner. The code has to be a key of systems, or
 * building the matrices below would throw.
 */
interface Grid {
  readonly id: string;
  readonly code: string;
  readonly west: number;
  readonly north: number;
  /** Metres. */
  readonly width: number;
  readonly height: number;
  /** Pixels. */
  readonly tileSize: number;
  /**
   * From coarse to fine; the index is the level in the identifier, so inserting a scale renames
   * the ones after it.
   */
  readonly scales: readonly number[];
}

/** Metres; what a scale takes for the width of a pixel. */
const pixelWidth = 0.00028;

const grids: readonly Grid[] = [
  {
    id: 'web',
    code: 'EPSG:3857',
    west: -mercator.period / 2,
    north: mercator.period / 2,
    width: mercator.period,
    height: mercator.period,
    tileSize: 256,
    scales: Array.from({ length: 19 }, (_, level) => mercator.resolution / pixelWidth / 2 ** level),
  },
  // As mapping agencies have them: round scales, which are no zoom levels of a web map.
  {
    id: 'national',
    code: 'EPSG:2180',
    west: -100_000,
    north: 1_050_000,
    width: 1_200_000,
    height: 1_150_000,
    tileSize: 512,
    scales: [10_000, 5000, 2000, 1000, 500, 250, 100, 50, 25, 10, 5].map((thousands) => thousands * 1000),
  },
];

export const wmtsLayers: readonly Layer[] = rootLayer.layers!;
export const wmtsFormat = 'image/png';

/** As the capabilities and the configuration list them. */
export const tileMatrixSets = grids.map(({ id, code, west, north, width, height, tileSize, scales }) => ({
  id,
  supportedCRS: code,
  tileMatrices: scales.map((scaleDenominator, level) => {
    // Tiles needed to cover a length, the last one perhaps in part. National level 1 has tiles of
    // 5,000,000 * 0.00028 * 512 = 716,800 m, so 1,200,000 m take 1.67, hence 2. The small
    // subtraction keeps a rounding error just above a whole number from adding a row or column.
    const countOf = (metres: number) => Math.ceil(metres / (scaleDenominator * pixelWidth * tileSize) - 1e-6);
    // The corner follows the axis order of its system: the national grid gives 1050000 before
    // -100000, while the web grid has west first.
    return {
      identifier: `${id}:${level}`,
      tileWidth: tileSize,
      tileHeight: tileSize,
      matrixWidth: countOf(width),
      matrixHeight: countOf(height),
      scaleDenominator,
      topLeftCorner: (systems.get(code)!.isNorthFirst ? [north, west] : [west, north]) as [number, number],
    };
  }),
}));

/** The maps as a web map tile service, version 1.0.0. */
export const answerWmts: Service = async ({ query, address }) => {
  // Names of parameters match in either case, but their values have to match exactly. Of a
  // repeated name the last one counts.
  const parameters = new Map([...query].map(([name, value]) => [name.toUpperCase(), value]));
  const request = parameters.get('REQUEST')?.toLowerCase();
  if (request === 'getcapabilities') return describeService(`${address}/wmts?`);
  // A missing REQUEST ends here too.
  if (request !== 'gettile') return report('OperationNotSupported', 'REQUEST');

  const layer = wmtsLayers.find(({ name }) => name === parameters.get('LAYER'));
  const index = grids.findIndex(({ id }) => id === parameters.get('TILEMATRIXSET'));
  // The sets are mapped from grids in order, so one index fits both. For an unknown set it is -1,
  // which finds no set and leaves the matrix undefined.
  const matrix = tileMatrixSets[index]?.tileMatrices.find(
    ({ identifier }) => identifier === parameters.get('TILEMATRIX'),
  );
  const fixed = { SERVICE: 'WMTS', VERSION: '1.0.0', STYLE: 'default', FORMAT: wmtsFormat };
  // The name of the first parameter that is missing or differs from its one accepted value;
  // undefined when they all agree.
  const [wrong] = Object.entries(fixed).find(([name, value]) => parameters.get(name) !== value) ?? [];
  if (wrong !== undefined) return report('InvalidParameterValue', wrong);
  if (layer === undefined) return report('InvalidParameterValue', 'LAYER');
  if (matrix === undefined)
    return report('InvalidParameterValue', index < 0 ? 'TILEMATRIXSET' : 'TILEMATRIX');
  // A missing number becomes NaN, which isBelow refuses because it is not an integer.
  const [column, row] = [Number(parameters.get('TILECOL')), Number(parameters.get('TILEROW'))];
  if (!isBelow(column, matrix.matrixWidth)) return report('TileOutOfRange', 'TILECOL');
  if (!isBelow(row, matrix.matrixHeight)) return report('TileOutOfRange', 'TILEROW');

  const grid = grids[index]!;
  // Metres along one side of a tile. Rows count southwards from the north edge: column 1, row 0 of
  // national level 1 has its west at -100,000 + 716,800 = 616,800 and its north at 1,050,000.
  const side = matrix.scaleDenominator * pixelWidth * grid.tileSize;
  const [west, north] = [grid.west + column * side, grid.north - row * side];
  // Boxes are east-first inside the program, whatever axis order the capabilities tell. A tile at
  // the edge keeps its full size and may reach beyond the grid.
  const box = { west, south: north - side, east: west + side, north };
  const view = { plane: systems.get(grid.code)!.plane, box, width: grid.tileSize, height: grid.tileSize };
  // Clients may keep a tile for an hour; the reports above carry no such header.
  return {
    type: wmtsFormat,
    body: await drawPicture({ view, layers: [layer], format: 'png' }),
    headers: { 'Cache-Control': 'max-age=3600' },
  };
};

const isBelow = (index: number, count: number): boolean =>
  Number.isInteger(index) && index >= 0 && index < count;

const xml = (body: string, status = 200): Answer => ({
  status,
  type: 'application/xml; charset=UTF-8',
  body: `<?xml version="1.0" encoding="UTF-8"?>\n${body}`,
});

/**
 * The parameter goes into the XML as it is, so callers pass a name written in the code and not
 * text from the request.
 */
const report = (code: string, parameter: string): Answer =>
  xml(
    `<ExceptionReport xmlns="http://www.opengis.net/ows/1.1" version="1.0.0">
<Exception exceptionCode="${code}" locator="${parameter}"><ExceptionText>There is no such ${parameter}</ExceptionText></Exception>
</ExceptionReport>`,
    code === 'OperationNotSupported' ? 501 : 400,
  );

function describeService(endpoint: string): Answer {
  const operations = ['GetCapabilities', 'GetTile'].map(
    (name) => `<ows:Operation name="${name}"><ows:DCP><ows:HTTP><ows:Get xlink:href="${escapeXml(endpoint)}">
<ows:Constraint name="GetEncoding"><ows:AllowedValues><ows:Value>KVP</ows:Value></ows:AllowedValues></ows:Constraint>
</ows:Get></ows:HTTP></ows:DCP></ows:Operation>`,
  );
  // Each layer links to each grid, so a new grid is offered for all layers at once.
  const links = grids.map(
    ({ id }) => `<TileMatrixSetLink><TileMatrixSet>${id}</TileMatrixSet></TileMatrixSetLink>`,
  );
  const layers = wmtsLayers.map(
    ({
      name,
      title,
    }) => `<Layer><ows:Title>${escapeXml(title)}</ows:Title><ows:Identifier>${name}</ows:Identifier>
<Style isDefault="true"><ows:Identifier>default</ows:Identifier></Style><Format>${wmtsFormat}</Format>
${links.join('\n')}</Layer>`,
  );
  // The sets come from the same matrices that tile requests are checked against, so a client that
  // follows them stays within range.
  const sets = tileMatrixSets.map(({ id, supportedCRS, tileMatrices }) => {
    const matrices = tileMatrices.map(
      (matrix) => `<TileMatrix><ows:Identifier>${matrix.identifier}</ows:Identifier>
<ScaleDenominator>${matrix.scaleDenominator}</ScaleDenominator><TopLeftCorner>${matrix.topLeftCorner.join(' ')}</TopLeftCorner>
<TileWidth>${matrix.tileWidth}</TileWidth><TileHeight>${matrix.tileHeight}</TileHeight>
<MatrixWidth>${matrix.matrixWidth}</MatrixWidth><MatrixHeight>${matrix.matrixHeight}</MatrixHeight></TileMatrix>`,
    );
    // The URN has a place for a version between authority and code, left empty here: EPSG:3857
    // becomes EPSG::3857.
    return `<TileMatrixSet><ows:Identifier>${id}</ows:Identifier>
<ows:SupportedCRS>urn:ogc:def:crs:${supportedCRS.replace(':', '::')}</ows:SupportedCRS>
${matrices.join('\n')}</TileMatrixSet>`;
  });
  return xml(`<Capabilities xmlns="http://www.opengis.net/wmts/1.0" xmlns:ows="http://www.opengis.net/ows/1.1" xmlns:xlink="http://www.w3.org/1999/xlink" version="1.0.0">
<ows:ServiceIdentification><ows:Title>${rootLayer.title}</ows:Title>
<ows:ServiceType>OGC WMTS</ows:ServiceType><ows:ServiceTypeVersion>1.0.0</ows:ServiceTypeVersion></ows:ServiceIdentification>
<ows:OperationsMetadata>${operations.join('\n')}</ows:OperationsMetadata>
<Contents>${[...layers, ...sets].join('\n')}</Contents>
</Capabilities>`);
}
