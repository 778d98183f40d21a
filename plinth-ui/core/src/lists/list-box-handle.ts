import {
  type Ref,
  type RefObject,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from "react";
import type { Key } from "react-aria-components/ListBox";
import type { ListState } from "react-stately/useListState";

/** The imperative methods of a list box. */
export interface ListBoxHandle {
  /** Scrolls no further than it takes to show the option, unless the options say otherwise. */
  scrollIntoView(key: Key, options?: ScrollIntoViewOptions): void;
  /** Shows the option and moves the focus to it. */
  setFocusedKey(key: Key): void;
}

/** The element of an option, where it is rendered. */
export function findOption(list: Element | null, key: Key): HTMLElement | null {
  const selector = `[role="option"][data-key="${CSS.escape(String(key))}"]`;
  return list?.querySelector<HTMLElement>(selector) ?? null;
}

export function revealOption(option: Element | null, options?: ScrollIntoViewOptions): void {
  option?.scrollIntoView({ block: "nearest", inline: "nearest", ...options });
}

/** Fills the handle of a list box, and keeps the focused option in sight where the browser doesn't. */
export function useListBoxHandle(
  handle: Ref<ListBoxHandle> | undefined,
  listRef: RefObject<Element | null>,
  manager: ListState<unknown>["selectionManager"],
): void {
  const latestManager = useRef(manager);
  useLayoutEffect(() => {
    latestManager.current = manager;
  }, [manager]);
  useImperativeHandle(
    handle,
    () => ({
      scrollIntoView: (key, options) => revealOption(findOption(listRef.current, key), options),
      setFocusedKey(key) {
        latestManager.current.setFocused(true);
        latestManager.current.setFocusedKey(key);
        const option = findOption(listRef.current, key);
        revealOption(option);
        option?.focus();
      },
    }),
    [listRef],
  );
  const { focusedKey } = manager;
  useEffect(() => {
    const list = listRef.current;
    if (focusedKey === null || !(list?.getRootNode() instanceof ShadowRoot)) return;
    revealOption(findOption(list, focusedKey));
  }, [focusedKey, listRef]);
}
