import { startDemo } from '../demo/server';
import { buildPage, compressedSize, pageFolder } from './build';

await buildPage();
console.log(`Built dist/. app.js is ${compressedSize('app.js')} compressed.`);
const { address } = await startDemo({ port: Number(process.env.PORT ?? 8080), pageFolder });
console.log(`The field map client runs at ${address}`);
