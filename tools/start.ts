import { makePackages } from '../demo/packages';
import { startDemo } from '../demo/server';
import { buildPage, pageFolder } from './build';

const port = process.env.PORT || '8080';
// The port comes first: a second start must not take away the page that the first one serves.
const { address } = await startDemo({ port: Number(port), pageFolder }).catch(({ message }: Error) => {
  console.error(`Set PORT to another port, ${port} cannot be used: ${message}`);
  process.exit(1);
});
await Promise.all([buildPage(), makePackages()]);
console.log(`The field map client runs at ${address}`);
