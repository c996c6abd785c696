import type { Sample } from './document';

/** The map draws later entries above earlier ones. */
export const legends: Sample['legends'] = [
  {
    id: 'world',
    name: 'World',
    entries: [
      { id: 'world-base-map', name: 'Base map', dataset: 'base-map' },
      {
        id: 'world-overlays',
        name: 'Countries and places',
        entries: [
          { id: 'world-land', name: 'Land', dataset: 'land', visible: false, opacity: 0.6 },
          { id: 'world-borders', name: 'Borders', dataset: 'borders' },
          { id: 'world-places', name: 'Places', dataset: 'places' },
        ],
      },
    ],
  },
  {
    id: 'harbour',
    name: 'Harbour inspection',
    entries: [
      {
        id: 'harbour-backgrounds',
        name: 'Backgrounds',
        entries: [
          { id: 'harbour-base-map', name: 'Base map', dataset: 'base-map' },
          { id: 'harbour-offline-map', name: 'Stored map', dataset: 'offline-map', visible: false },
          { id: 'harbour-aerial-photo', name: 'Aerial photo', dataset: 'aerial-photo', visible: false },
          { id: 'harbour-street-map', name: 'Street map', dataset: 'street-map', visible: false },
          { id: 'harbour-satellite', name: 'Satellite image', dataset: 'satellite', visible: false },
        ],
      },
      {
        id: 'harbour-sea',
        name: 'On the water',
        entries: [
          { id: 'harbour-chart', name: 'Sea chart', dataset: 'sea-chart', visible: false, opacity: 0.8 },
          {
            id: 'harbour-plan',
            name: 'Berths and quays',
            dataset: 'harbour-plan',
            visible: false,
            style: { image: { singleTile: true, format: 'image/png' } },
          },
          { id: 'harbour-cranes', name: 'Cranes in 3D', dataset: 'cranes', visible: false },
          { id: 'harbour-seabed', name: 'Sea bed in 3D', dataset: 'seabed', visible: false },
        ],
      },
      {
        id: 'harbour-parcels',
        name: 'Parcels',
        dataset: 'parcels',
        style: {
          vector: { id: 'parcels', fill: { color: '#f2c14e', opacity: 0.3 }, stroke: { color: '#8a6a12' } },
        },
        scaleBoundsEntries: { entries: [{ upperBound: 100_000 }] },
      },
      { id: 'harbour-roads', name: 'Roads', dataset: 'roads', style: { vector: 'roads' } },
      {
        id: 'harbour-hydrants',
        name: 'Hydrants',
        dataset: 'hydrants',
        style: { vector: 'hydrants' },
        heightBounds: { upperBound: 50_000 },
      },
      {
        id: 'harbour-stored',
        name: 'Stored on this device',
        entries: [
          {
            id: 'harbour-stored-parcels',
            name: 'Parcels',
            dataset: 'stored-parcels',
            visible: false,
            style: { vector: { primary: 'parcel', selection: 'selected' } },
          },
          {
            id: 'harbour-stored-hydrants',
            name: 'Hydrants',
            dataset: 'stored-hydrants',
            visible: false,
            style: { vector: 'hydrants' },
          },
        ],
      },
    ],
  },
];
