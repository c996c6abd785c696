import { Factory } from '../../kernel/factories';
import {
  ComputeAreaExecutor,
  ComputeLengthExecutor,
  ComputePointExecutor,
  MeasuredValueFormatter,
  MeasurementResultProvider,
  PointFormatter,
} from './results';
import { SmartConvertAreaUnit, SmartConvertLengthUnit } from './units';

export type MeasurementType = 'point' | 'length' | 'area';

const measurementsCoordinateSecondsPrecision = 1;
const measurementsPrecision = 3;
/** From this number on, a value is given in the larger unit of its system. */
const smartConvertLengthThreshold = 1;
const smartConvertAreaThreshold = 0.1;

/** Tells where a point is, how long a line and how large an area. It draws and shows nothing. */
export function createMeasurementCore() {
  const executors = {
    point: ComputePointExecutor(),
    length: ComputeLengthExecutor((value, system) =>
      SmartConvertLengthUnit(value, system, smartConvertLengthThreshold),
    ),
    area: ComputeAreaExecutor((value, system) =>
      SmartConvertAreaUnit(value, system, smartConvertAreaThreshold),
    ),
  };
  const formatters = {
    point: PointFormatter(measurementsCoordinateSecondsPrecision),
    length: MeasuredValueFormatter(measurementsPrecision),
    area: MeasuredValueFormatter(measurementsPrecision),
  };
  const measurementResultProviderFactory: {
    create(stub: { type: MeasurementType }): MeasurementResultProvider;
  } = new Factory<MeasurementResultProvider>(
    (['point', 'length', 'area'] as const).map((type) => ({
      pattern: [{ type }],
      creator: () => MeasurementResultProvider<unknown>(executors[type], formatters[type]),
    })),
  );
  return { measurementResultProviderFactory, executors, formatters };
}
