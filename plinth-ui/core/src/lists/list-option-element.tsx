import { type ComponentProps, useContext } from "react";
import { type Key, ListStateContext } from "react-aria-components/ListBox";
import type { ListState } from "react-stately/useListState";

type Collection = ListState<unknown>["collection"];

interface ListOptionElementProps extends ComponentProps<"div"> {
  readonly itemId: Key;
}

/**
 * The element of a list box's option. Where the list is virtualized, it tells screen readers the
 * option's place among all of them; the library's own count begins anew with each section's header.
 */
export function ListOptionElement({ itemId, ...props }: ListOptionElementProps) {
  const collection = useContext(ListStateContext)?.collection;
  const isCounted = props["aria-posinset"] !== undefined && collection;
  return (
    <div {...props} {...(isCounted && { "aria-posinset": placesIn(collection).get(itemId) })} />
  );
}

const knownPlaces = new WeakMap<Collection, ReadonlyMap<Key, number>>();

/** The position of each option, counted from 1 across all sections. */
function placesIn(collection: Collection): ReadonlyMap<Key, number> {
  const known = knownPlaces.get(collection);
  if (known) return known;
  const places = new Map<Key, number>();
  const count = (nodes: Iterable<{ readonly type: string; readonly key: Key }>) => {
    for (const { type, key } of nodes) {
      if (type === "section") count(collection.getChildren?.(key) ?? []);
      else if (type === "item") places.set(key, places.size + 1);
    }
  };
  count(collection);
  knownPlaces.set(collection, places);
  return places;
}
