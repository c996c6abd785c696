import { readdirSync } from 'node:fs';
import { buildPage } from './build';

/** Runs the measurements of `bench/`, or those whose names are given: `npm run bench geo map`. */
const chosen = process.argv.slice(2);
const helpers = ['browser', 'configuration', 'median'];
const names = readdirSync('bench')
  .filter((file) => file.endsWith('.ts') && !file.endsWith('-page.ts'))
  .map((file) => file.replace('.ts', ''))
  .filter((name) => !helpers.includes(name) && (chosen.length === 0 || chosen.includes(name)));

await buildPage();
for (const name of names) {
  console.log(`\n${name}`);
  const { run } = await import(`../bench/${name}.ts`);
  await run();
}
