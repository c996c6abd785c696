/// <reference path="jzt.d.ts" />

// This script belongs to the deployment: replace it with your own. The file "jzt.d.ts" beside it tells you, and your
// editor, all that a script can do.
jzt.ready('v1.0', (api) => {
  api.user.getCurrent((answer) => {
    console.log(`Hello, ${answer.username}`);
  });

  // Add your own code here. It runs after each configuration has been loaded, with the API of the new map.
  // To try an example with the demo, delete the line before it and the line after it.

  // Add a layer of a map service. Without a backend it needs `serviceMetadata`, here the id of a record in the
  // configuration.
  /*
  api.legend.add({
    definitionName: 'WMS',
    url: `${location.origin}/wms`,
    serviceMetadata: 'mapsMetadata',
    id: 'borders',
    name: 'Our borders',
    opacity: 0.7,
  });
  */

  // Show some of the features of a configured source as a layer of their own.
  /*
  api.queries.add(
    {
      queryName: 'Large towns',
      featureSourceDescriptionId: 'places',
      filter: {
        operator: 'propertyIsGreaterThan',
        operands: [
          { operator: 'valueReference', value: 'population' },
          { operator: 'literal', value: '1000000' },
        ],
      },
    },
    ({ query }) => api.legend.addQuery(query, { style: { vector: { fill: { color: '#ff7700' }, radius: 8 } } }),
  );
  */

  // Add a button that marks where the user is and goes there. `x` and `y` are in the display CRS's own axis order,
  // where the north may come first: pass them on as they are.
  /*
  const markPosition = () =>
    api.position.getCurrent(
      ({ position }) => {
        api.map.pin.add(position);
        api.map.zoom({ ...position, height: 50000 });
      },
      () => api.ui.popup.show({ type: 'warning', message: 'Your position is not known.' }, () => {}),
    );
  api.ui.sidebar.addButton({ title: 'Mark my position', onTapHandler: markPosition }, () => {});
  */

  // Answer taps on one kind of feature yourself. With "true" the feature panel stays closed.
  /*
  api.dynamicFeatureEvents.register({
    featureClassId: '{https://demo.example/world}capitals',
    tap(feature) {
      // A message is HTML, so data is put into it as text.
      const message = document.createElement('span');
      message.textContent = `You tapped ${feature.properties.name}`;
      api.ui.popup.show({ message: message.innerHTML, timeout: 5000 }, () => {});
      return true;
    },
  });
  */

  // Offer a search of your own in the search bar.
  /*
  const depots = [{ name: 'Depot North', coordinates: [18.65, 54.35] }];
  api.search.source.addCustomSource(
    {
      displayName: 'Depots',
      customSearchCrs: 'CRS:84',
      customSearchHandler: (text) => (callback) =>
        callback({
          results: depots
            .filter(({ name }) => name.toLowerCase().includes(text.toLowerCase()))
            .map(({ name, coordinates }) => ({
              type: 'Feature',
              properties: { name },
              geometry: { type: 'Point', coordinates },
            })),
        }),
    },
    ({ sourceId }) => api.search.handle.registerSource(sourceId, 'ui', () => {}),
  );
  */
});
