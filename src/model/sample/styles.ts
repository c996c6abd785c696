/*
 * Styles features in two steps: a feature style, named by a legend entry, chooses among static
 * styles, which hold the colours and sizes. Filters can be shared by id or written in place.
 */
import type { Sample } from './document';

/**
 * Both conditions must hold, and the comparison is strict: a pillar at 3.4 bar passes, while one
 * at 3.5 bar or an underground hydrant at 2 does not.
 */
export const filters: Sample['filters'] = [
  {
    id: 'low-pressure',
    operator: 'and',
    operands: [
      {
        operator: 'propertyIsLessThan',
        operands: [
          { operator: 'valueReference', value: 'pressure' },
          { operator: 'literal', value: '3.5' },
        ],
      },
      {
        operator: 'propertyIsEqualTo',
        operands: [
          { operator: 'valueReference', value: 'kind' },
          { operator: 'literal', value: 'pillar' },
        ],
      },
    ],
  },
];

/**
 * "selected" serves points, lines and areas alike, so it has a radius, a stroke and a fill.
 */
export const staticVectorStyles: Sample['staticVectorStyles'] = [
  {
    id: 'hydrant',
    fill: { color: '#0b6e99', opacity: 0.9 },
    stroke: { color: '#ffffff', width: 2, opacity: 1 },
    radius: 9,
    textStyle: {
      propertyName: 'ref',
      style: { font: 'sans-serif', offsetX: 0, offsetY: 12, color: '#1b2a33', backgroundColor: '#ffffff' },
    },
  },
  { id: 'weak-hydrant', fill: { color: '#c62828', opacity: 0.9 }, radius: 12 },
  {
    id: 'parcel',
    fill: { color: '#f2c14e', opacity: 0.3 },
    stroke: { color: '#8a6a12', width: 1.5, pattern: '6, 3' },
  },
  {
    id: 'selected',
    fill: { color: '#1d740c', opacity: 0.6 },
    stroke: { color: '#34d015', width: 4 },
    radius: 12,
  },
];

/**
 * styleValueReference is a path into the style beside it: for a road with 4 lanes, 4 takes the
 * place of the stroke width 2.
 */
export const featureStyles: Sample['featureStyles'] = [
  {
    id: 'hydrants',
    primary: {
      entries: [
        {
          filter: {
            operator: 'propertyIsNotEqualTo',
            operands: [
              { operator: 'valueReference', value: 'ref' },
              { operator: 'literal', value: '' },
            ],
          },
          style: 'hydrant',
        },
        { filter: 'low-pressure', style: 'weak-hydrant' },
      ],
    },
    selection: 'selected',
  },
  {
    id: 'roads',
    // A road is drawn as wide as it has lanes.
    primary: {
      type: 'includePropertyValueStyle',
      entries: [{ propertyName: 'lanes', styleValueReference: 'stroke/width' }],
      style: { stroke: { color: '#5b4b8a', width: 2 } },
    },
    selection: 'selected',
  },
];
