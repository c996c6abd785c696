import { expect, it } from 'vitest';
import { compArrays, removeAll, sumArrays } from './arrays';
import { ArrayDimensionException, CreateErrorClass } from './errors';

it('tells lists of other lengths apart, by an error of its own kind', () => {
  expect(compArrays([1], [1, 2])).toBe(false);
  expect(sumArrays([1, 2], [3, 4])).toEqual([4, 6]);
  expect(() => sumArrays([1], [1, 2])).toThrow(ArrayDimensionException);
  expect(CreateErrorClass('ArrayDimensionException')).toBe(ArrayDimensionException);
  expect(new ArrayDimensionException('uneven')).toMatchObject({
    name: 'ArrayDimensionException',
    message: 'uneven',
  });
});

it('removes every equal element from the list itself', () => {
  const list = [1, 2, 1, 1, 3];
  expect(removeAll(list, 1)).toBe(list);
  expect(list).toEqual([2, 3]);
});
