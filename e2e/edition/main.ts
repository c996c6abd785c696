import { startPage } from '../../src/app/page';

// The entry of an edition's page: `npm run build -- e2e/edition/main.ts`.
startPage(async () => (await import('./edition')).edition);
