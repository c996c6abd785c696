// This script belongs to the deployment: replace it with your own.
jzt.ready('v1.0', (api) => {
  api.user.getCurrent((answer) => {
    console.log(`Hello, ${answer.username}`);
  });

  // Add your own code here. It runs after each configuration has been loaded, with the API of the new map.
});
