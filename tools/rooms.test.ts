/*
 * Gives `findRoomFaults` a small tree that exists only in memory and compares the whole list, so
 * the order of the faults counts and an extra one fails.
 */
import { expect, it } from 'vitest';
import { findRoomFaults } from './rooms';

it('finds imports from rooms below, of fixtures and in circles, and nothing else', () => {
  // The samples include a type import over several lines, a dynamic import, and a folder that
  // stands for its `index.ts`. `geo/e.test.ts` may import the fixture and must not be reported.
  const faults = findRoomFaults([
    { path: 'kernel/a.ts', text: "import { b } from './b';" },
    { path: 'kernel/b.ts', text: "import type {\n  A,\n} from './a';" },
    { path: 'view/index.ts', text: "export * from '../kernel/a';" },
    { path: 'geo/c.ts', text: "const view = await import('../view');" },
    { path: 'geo/e.fixture.ts', text: '' },
    { path: 'geo/e.test.ts', text: "import './e.fixture';" },
    { path: 'geo/e.ts', text: "import './e.fixture';" },
    { path: 'attic/d.ts', text: '' },
  ]);
  expect(faults).toEqual([
    'attic/d.ts is in no room',
    'geo/c.ts imports view/index.ts from a room below its own',
    'geo/e.ts imports geo/e.fixture.ts, which is for tests only',
    'A circle of imports: kernel/a.ts -> kernel/b.ts -> kernel/a.ts',
  ]);
});
