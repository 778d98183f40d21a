import {
  createContext,
  memo,
  type Ref,
  type RefObject,
  useContext,
  useEffect,
  useImperativeHandle,
  useRef,
} from "react";
import { mergeProps } from "react-aria/mergeProps";
import { useObjectRef } from "react-aria/useObjectRef";
import { CollectionRendererContext } from "react-aria-components/CollectionBuilder";
import {
  type Key,
  ListBox,
  ListBoxContext,
  type ListBoxProps,
  ListStateContext,
} from "react-aria-components/ListBox";
import { MenuContext } from "react-aria-components/Menu";
import { useSlottedContext } from "react-aria-components/slots";
import type { Layout } from "react-stately/useVirtualizerState";
import { joinClassNames } from "../styles/join-class-names.ts";
import { warnOnce } from "../utils/warn-once.ts";
import { findOption, type ListBoxHandle, revealOption } from "./list-box-handle.ts";
import { listClass, stackClass } from "./list-box-styles.css.ts";
import { isListSection, type ListEntry, ListOption, type ListOptionLooks } from "./list-option.tsx";
import { ListSection, type ListSectionLooks, type ListSectionProps } from "./list-section.tsx";
import { useDragAutoScroll } from "./use-drag-auto-scroll.ts";
import { useVirtualizedFocus } from "./use-virtualized-focus.ts";

interface Looks extends ListOptionLooks, ListSectionLooks {}

export interface UnsafeListBoxProps
  extends Omit<ListBoxProps<ListEntry>, "items" | "children" | "className">,
    Looks {
  readonly items?: readonly ListEntry[];
  /** The name of the list, where nothing else gives one. */
  readonly label?: string;
  readonly listBoxHandle?: Ref<ListBoxHandle>;
  readonly className?: string;
  readonly "data-block-id"?: string;
  readonly "data-block-class"?: string;
  readonly ref?: Ref<HTMLDivElement>;
}

/**
 * A list box for long lists, which a `Virtualizer` around it renders in part, and for options that are
 * dragged to and from elsewhere. Its options are drawn inside elements of the list's own.
 */
export const UNSAFE_ListBox = memo(function UnsafeListBox({
  items,
  label,
  listBoxHandle,
  className,
  dependencies = [],
  renderOption,
  optionClassName,
  optionStyle,
  renderSectionHeader,
  sectionClassName,
  sectionStyle,
  showSectionHeader,
  withSectionHeaderPadding,
  ref: givenRef,
  ...props
}: UnsafeListBoxProps) {
  const ref = useObjectRef(givenRef);
  const looks: Looks = {
    renderOption,
    optionClassName,
    optionStyle,
    renderSectionHeader,
    sectionClassName,
    sectionStyle,
    showSectionHeader,
    withSectionHeaderPadding,
  };
  const isVirtualized = useContext(CollectionRendererContext).isVirtualized ?? false;
  const isNamed = useIsNamed(props);
  const firstId = items?.[0]?.id;
  useIgnoredLooksWarning(looks);
  useDragAutoScroll({ ref, isDisabled: !props.dragAndDropHooks });
  useVirtualizedFocus(ref, isVirtualized);
  useUnsafeListBoxHandle(listBoxHandle, ref);
  useEarlyLayout(items);
  return (
    <ListBox
      {...props}
      {...(label && !isNamed && { "aria-label": label })}
      ref={ref}
      items={items}
      dependencies={[...dependencies, firstId, ...Object.values(looks)]}
      className={joinClassNames(
        listClass,
        !isVirtualized && stackClass,
        "PlinthUI-ListBox",
        className,
      )}
    >
      {(entry) => (
        <ListBoxItemRenderer
          {...looks}
          key={entry.id}
          item={entry}
          isFirstCollectionItem={entry.id === firstId}
        />
      )}
    </ListBox>
  );
});

/** Whether the list has a name of its own, or one from the component around it. */
function useIsNamed(props: UnsafeListBoxProps): boolean {
  const around = [
    useSlottedContext(ListBoxContext, props.slot),
    useSlottedContext(MenuContext, props.slot),
  ];
  return [props, ...around].some((each) => each?.["aria-label"] || each?.["aria-labelledby"]);
}

function useIgnoredLooksWarning(looks: Looks): void {
  const { showSectionHeader: _, withSectionHeaderPadding: __, ...perEntry } = looks;
  const hasState = useContext(ListStateContext) !== null;
  const isMisuse = hasState && Object.values(perEntry).some(Boolean);
  useEffect(() => {
    if (!isMisuse) return;
    warnOnce(
      "UNSAFE_ListBox:statefulRenderProps",
      "ListBox: If a state is provided via the ListStateContext, the `renderOption`, `optionStyle`, `optionClassName`, `sectionStyle`, `sectionClassName`, and `renderSectionHeader` props will be ignored.",
    );
  }, [isMisuse]);
}

function useUnsafeListBoxHandle(
  handle: Ref<ListBoxHandle> | undefined,
  ref: RefObject<HTMLElement | null>,
): void {
  const { isVirtualized, layoutDelegate } = useContext(CollectionRendererContext);
  const retry = useRef(0);
  useEffect(() => () => cancelAnimationFrame(retry.current), []);
  useImperativeHandle(handle, () => {
    const reveal = (key: Key, options?: ScrollIntoViewOptions): boolean => {
      const option = findOption(ref.current, key);
      if (option) revealOption(option, options);
      return option !== null || (isVirtualized === true && showItem(layoutDelegate as Layout, key));
    };
    const scrollIntoView = (key: Key, options?: ScrollIntoViewOptions) => {
      cancelAnimationFrame(retry.current);
      if (!ref.current || reveal(key, options)) return;
      retry.current = requestAnimationFrame(() => reveal(key, options));
    };
    return {
      scrollIntoView,
      setFocusedKey(key) {
        const option = findOption(ref.current, key);
        if (!option) return;
        option.focus();
        scrollIntoView(key);
      },
    };
  }, [ref, isVirtualized, layoutDelegate]);
}

/**
 * Has a virtualized list lay out all its options as soon as there is time. Left to itself, it goes
 * through them again from the top whenever it is scrolled to new ones, and drops frames.
 */
function useEarlyLayout(items: readonly ListEntry[] | undefined): void {
  const { layoutDelegate } = useContext(CollectionRendererContext);
  const last = items?.at(-1);
  const lastOption = last && isListSection(last) ? last.children?.at(-1)?.id : last?.id;
  useEffect(() => {
    if (!layoutDelegate || lastOption === undefined) return;
    const idle = requestIdleCallback(() => layoutDelegate.getItemRect(lastOption));
    return () => cancelIdleCallback(idle);
  }, [layoutDelegate, lastOption]);
}

/** Scrolls a virtualized list to an item that may not be rendered yet. */
function showItem(layout: Layout | undefined, key: Key): boolean {
  const rect = layout?.getItemRect(key);
  if (!rect) return false;
  layout?.virtualizer?.delegate.setVisibleRect(rect);
  return true;
}

type ItemRendererProps = Omit<ListSectionProps, "section" | "componentName"> & {
  readonly item?: ListEntry;
  /** Added by the list, and ignored: the entry has its own values for both. */
  readonly id?: Key;
  readonly value?: unknown;
};

/** Props for every `ListBoxItemRenderer` below, which win only where it has none of its own. */
const ListBoxItemDefaultsContext = createContext<ItemRendererProps>({});

/** One entry of the list: a section or an option. */
export function ListBoxItemRenderer(ownProps: ItemRendererProps) {
  const defaults = useContext(ListBoxItemDefaultsContext);
  const { item, id: _, value: __, ...props } = mergeProps(defaults, ownProps) as ItemRendererProps;
  if (!item) throw new Error("Item is required");
  if (isListSection(item)) return <ListSection {...props} section={item} />;
  const {
    isFirstCollectionItem,
    renderSectionHeader,
    sectionClassName,
    sectionStyle,
    showSectionHeader,
    withSectionHeaderPadding,
    ...optionProps
  } = props;
  return <ListOption {...optionProps} item={item} />;
}
