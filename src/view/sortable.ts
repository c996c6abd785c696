import * as ko from 'knockout';
import type { Lifetime } from '../kernel/lifetime';
import { lifetimeOfBindings } from './binding-lifetime';
import { followPointers, keepTouches } from './gestures';

export interface SortEvent {
  readonly oldIndex: number;
  readonly newIndex: number;
  readonly item: Element;
}

export interface SortableItem {
  setPosition(position: number): void;
}

export interface SortableOptions {
  readonly collection: ko.ObservableArray<SortableItem>;
  readonly config: {
    /** The list shows the last position first, as map layers lie. True when not given. */
    readonly reversed?: boolean | null;
    /** Finds the part of a row by which it is dragged, so that touches elsewhere scroll; without it the whole row is. */
    readonly handle?: string;
    readonly onUpdateEnd?: (event: SortEvent) => void;
  };
}

/**
 * Renders the collection like "foreach" and lets the user drag its rows. The dragged item is told its new position;
 * its owner changes the collection, and the list follows.
 */
export const sortableBinding: ko.BindingHandler<SortableOptions> = {
  init(element: HTMLElement, valueAccessor, _allBindings, _data, context) {
    const { collection, config } = valueAccessor();
    const onDrop = (event: SortEvent) => {
      const { oldIndex, newIndex } = event;
      if (oldIndex === newIndex) return;
      const items = collection.peek();
      items[oldIndex]?.setPosition((config.reversed ?? true) ? items.length - newIndex - 1 : newIndex);
      config.onUpdateEnd?.(event);
    };
    if (config.handle === undefined) keepTouches(element, 'none');
    followPointers(element, lifetimeOfBindings(element), (start, contact) => {
      const target = start.target as Element;
      const item = [...element.children].find((row) => row.contains(target));
      if (item !== undefined && (config.handle === undefined || target.closest(config.handle) !== null)) {
        drag(item, start, contact, onDrop);
      }
    });
    ko.applyBindingAccessorsToNode(element, { foreach: () => collection }, context);
    return { controlsDescendantBindings: true };
  },
};

/** Moves the row with the pointer, and makes room for it, without touching the order that the kit keeps. */
function drag(
  item: Element,
  start: PointerEvent,
  contact: Lifetime,
  onDrop: (event: SortEvent) => void,
): void {
  const rows = [...(item.parentElement?.children ?? [])] as HTMLElement[];
  const oldIndex = rows.indexOf(item as HTMLElement);
  const middles = rows.map((row) => row.getBoundingClientRect()).map(({ top, height }) => top + height / 2);
  const { height } = item.getBoundingClientRect();
  let newIndex = oldIndex;

  contact.listen(window, 'pointermove', ({ clientY }: PointerEvent) => {
    const way = clientY - start.clientY;
    const middle = middles[oldIndex]! + way;
    newIndex = middles.filter((other, index) => index !== oldIndex && other < middle).length;
    for (const [index, row] of rows.entries()) {
      const room =
        index > oldIndex && index <= newIndex ? -height : index < oldIndex && index >= newIndex ? height : 0;
      row.style.translate = `0 ${row === item ? way : room}px`;
    }
  });
  contact.listen(window, 'pointerup', () => onDrop({ oldIndex, newIndex, item }));
  contact.add(() => {
    for (const row of rows) row.style.translate = '';
  });
}
