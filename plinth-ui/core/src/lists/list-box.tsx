/*
 * Draws options and sections from a `ListState`, with react-aria supplying the keyboard, focus and
 * selection behaviour. `ListBox` uses a state from the context if there is one and otherwise lets
 * `ListBoxStandalone` build it from `items`; both ways end in `ListBoxCore`. The core shares one
 * keyboard delegate between `useListBox` and `useListReorder`, then walks the top level of the
 * collection and renders a section or an option for each node. State, drag state and looks reach
 * the options as plain props.
 */
import {
  type CSSProperties,
  createContext,
  type HTMLAttributes,
  memo,
  type ReactNode,
  type Ref,
  type RefObject,
  useContext,
  useEffect,
  useMemo,
  useRef,
} from "react";
import { useLocale } from "react-aria/I18nProvider";
import { ListKeyboardDelegate } from "react-aria/ListKeyboardDelegate";
import { mergeProps } from "react-aria/mergeProps";
import { useCollator } from "react-aria/useCollator";
import {
  DragPreview,
  type DragPreviewProps,
  type DragPreviewRenderer,
} from "react-aria/useDraggableCollection";
import { useFocusRing } from "react-aria/useFocusRing";
import { type AriaListBoxOptions, useListBox, useListBoxSection } from "react-aria/useListBox";
import { useObjectRef } from "react-aria/useObjectRef";
import { Item } from "react-stately/Item";
import { Section } from "react-stately/Section";
import { type ListState, useListState } from "react-stately/useListState";
import { compactAttributes } from "../primitives/attributes.ts";
import { Box } from "../primitives/box.tsx";
import { Separator } from "../primitives/separator.tsx";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import { type ListBoxHandle, useListBoxHandle } from "./list-box-handle.ts";
import {
  type ListBoxOptionLooks,
  type ListNode,
  Option,
  type OptionProps,
} from "./list-box-option.tsx";
import { listClass, sectionClass, sectionListClass, stackClass } from "./list-box-styles.css.ts";
import type { ListEntry } from "./list-option.tsx";
import type { ListSectionLooks } from "./list-section.tsx";
import { sectionHeaderVariants } from "./list-section-styles.css.ts";
import { useDragAutoScroll } from "./use-drag-auto-scroll.ts";
import {
  type DropIndicatorLooks,
  type ListDragProps,
  useListReorder,
} from "./use-list-reorder.tsx";

interface SectionLooks extends Omit<ListSectionLooks, "renderSectionHeader"> {
  /**
   * Renders the header, whose element must take the ref and the props. Returning nothing keeps the
   * default header.
   */
  readonly renderSectionHeader?: (
    section: ListNode,
    ref: Ref<HTMLElement>,
    headingProps: HTMLAttributes<HTMLElement>,
  ) => ReactNode;
}

type OptionLooks = ListBoxOptionLooks & DropIndicatorLooks;

/**
 * Callers can't pass a keyboard delegate, because the list box builds its own to match its layout,
 * orientation and text direction.
 */
export interface ListBoxProps
  extends Omit<
      AriaListBoxOptions<ListEntry>,
      "items" | "label" | "keyboardDelegate" | "layoutDelegate" | "isVirtualized"
    >,
    OptionLooks,
    SectionLooks,
    ListDragProps {
  /** Needed unless the state comes from `ListBoxStateContext`. */
  readonly items?: readonly ListEntry[];
  /** The name of the list, where no `aria-label` or `aria-labelledby` gives one. */
  readonly label?: string;
  /** "stack" by default. The options of a "grid" are arranged by the caller's class. */
  readonly layout?: "stack" | "grid";
  /** Renders the drag preview. */
  readonly renderDragPreview?: DragPreviewProps["children"];
  readonly listBoxHandle?: Ref<ListBoxHandle>;
  readonly className?: string;
  readonly style?: CSSProperties;
  readonly "data-block-id"?: string;
  readonly "data-block-class"?: string;
  readonly ref?: Ref<HTMLUListElement>;
}

/** Lets a component around a list box keep its state. */
const ListBoxStateContext = createContext<ListState<ListEntry> | null>(null);

/** A list of options that is always in sight. */
export const ListBox = memo(function ListBox(props: ListBoxProps) {
  const state = useContext(ListBoxStateContext);
  const { items } = props;
  // An effect runs after the commit, so a list without items or state is first rendered as empty
  // and then throws. An empty array is truthy and passes.
  useEffect(() => {
    if (items || state) return;
    throw new Error("ListBox: You must provide a `state` or `items` prop to render the listbox.");
  }, [items, state]);
  // A state from the context wins over `items`. Going from one branch to the other mounts a
  // different component, so a standalone list loses its selection and focus.
  return state ? <ListBoxCore {...props} state={state} /> : <ListBoxStandalone {...props} />;
});

/**
 * One constant rather than a new `[]` in each render, so that the collection isn't rebuilt when
 * nothing has changed.
 */
const NO_ITEMS: readonly ListEntry[] = [];

/** A list box that keeps its own state. */
function ListBoxStandalone({ items = NO_ITEMS, ...props }: ListBoxProps) {
  // `collectionElement` lives outside the component for the same reason: a new function in each
  // render would rebuild the collection. The library takes each node's key from the entry's `id`,
  // so ids must be unique across all sections, those of the sections included.
  const state = useListState<ListEntry>({ ...props, items, children: collectionElement });
  return <ListBoxCore {...props} state={state} />;
}

/**
 * Makes a section of an entry with a `title` field and truthy `children`, and passes those
 * children through itself again. The gallery's "swift" becomes a section holding the items "finch"
 * and "wren". An empty `children` array still makes a section, one without options. The
 * `textValue` is what type-ahead searches.
 */
function collectionElement(entry: ListEntry) {
  if ("title" in entry && entry.children) {
    return (
      <Section title={entry.title} aria-label={entry.title} items={entry.children}>
        {collectionElement}
      </Section>
    );
  }
  const label = "label" in entry ? entry.label : "";
  return <Item textValue={label}>{label}</Item>;
}

export interface ListBoxCoreProps extends Omit<ListBoxProps, "items"> {
  readonly state: ListState<ListEntry>;
}

/** Draws a list box over its state. */
function ListBoxCore({ state, ref, ...props }: ListBoxCoreProps) {
  const { label, layout = "stack", orientation = "vertical", enableReorder = false } = props;
  const listRef = useObjectRef(ref);
  const keyboardDelegate = useKeyboardDelegate(state, listRef, layout, orientation);
  // Either ARIA attribute beats `label`. With only `label="Pages"` the list gets
  // `aria-label="Pages"`; with an `aria-labelledby` as well, `label` is dropped.
  const isNamed = props["aria-label"] || props["aria-labelledby"];
  // `label` is cleared because the hook would otherwise point `aria-labelledby` at a label element
  // that is not rendered here. With reordering on, selection waits for the release, so that
  // pressing an option to drag it doesn't change the selection first.
  const { listBoxProps } = useListBox(
    {
      ...props,
      label: undefined,
      "aria-label": isNamed ? props["aria-label"] : label || undefined,
      shouldSelectOnPressUp: enableReorder || props.shouldSelectOnPressUp,
      keyboardDelegate,
    },
    state,
    listRef,
  );
  useListBoxHandle(props.listBoxHandle, listRef, state.selectionManager);
  // Filled by the `DragPreview` at the end of the list, which is mounted only when the caller
  // gives a `renderDragPreview`. Without one, the reorder hook gets undefined instead of a ref
  // that stays null.
  const preview = useRef<DragPreviewRenderer>(null);
  const { collectionProps, dragState, dropState } = useListReorder(
    {
      ...props,
      layout,
      orientation,
      keyboardDelegate,
      preview: props.renderDragPreview && preview,
    },
    state,
    listRef,
  );
  // Tracks focus on the `ul` itself, not on the options inside it.
  const { focusProps, isFocused, isFocusVisible } = useFocusRing();
  // Hooks can't be called conditionally, so a list without reordering turns this one off by its
  // flag.
  useDragAutoScroll({ ref: listRef, isDisabled: !enableReorder });
  const shared = { ...looksOf(props), state, dragState, dropState, orientation };
  // `mergeProps` chains handlers of the same name, such as the `onFocus` of the list and of the
  // focus ring; plain spreads would keep only the last. Iterating over the collection yields
  // top-level nodes alone, so a section has to fetch its own options.
  return (
    <ul
      {...mergeProps(listBoxProps, focusProps, collectionProps)}
      {...stateAttributes({ isFocused, isFocusVisible })}
      {...compactAttributes({ "data-empty": state.collection.size === 0 })}
      data-layout={layout}
      data-orientation={orientation}
      ref={listRef}
      className={joinClassNames(listClass, stackClass, "PlinthUI-ListBox", props.className)}
      style={props.style}
    >
      {[...state.collection].map((node) =>
        node.type === "section" ? (
          <ListBoxCoreSection {...shared} key={node.key} section={node} />
        ) : (
          <Option {...shared} key={node.key} item={node} />
        ),
      )}
      {props.renderDragPreview && (
        <DragPreview ref={preview}>{props.renderDragPreview}</DragPreview>
      )}
    </ul>
  );
}

function useKeyboardDelegate(
  { collection, disabledKeys }: ListState<ListEntry>,
  ref: RefObject<HTMLElement | null>,
  layout: "stack" | "grid",
  orientation: "vertical" | "horizontal",
) {
  // In right-to-left text, the left and right arrow keys swap their meaning in a horizontal list.
  const { direction } = useLocale();
  // Type-ahead ignores case and accents: typing "e" also finds a label that begins with "É".
  const collator = useCollator({ usage: "search", sensitivity: "base" });
  // The delegate holds the collection and disabled keys it was made with, so it has to be replaced
  // whenever one of them changes. Leaving out a dependency would let the arrow keys move through
  // an outdated list.
  return useMemo(
    () =>
      new ListKeyboardDelegate({
        collection,
        disabledKeys,
        ref,
        collator,
        layout,
        orientation,
        direction,
      }),
    [collection, disabledKeys, ref, collator, layout, orientation, direction],
  );
}

/** The list's props that are passed on to its options and sections. */
function looksOf(props: OptionLooks & SectionLooks): OptionLooks & SectionLooks {
  // Picked by hand, so that props meant for the `ul`, such as `className` and `style`, don't reach
  // the options. An optional look that is missing here is dropped without a type error.
  return {
    renderOption: props.renderOption,
    showSelectedIcon: props.showSelectedIcon,
    optionClassName: props.optionClassName,
    optionStyle: props.optionStyle,
    renderDropIndicator: props.renderDropIndicator,
    dropIndicatorClassName: props.dropIndicatorClassName,
    dropIndicatorStyle: props.dropIndicatorStyle,
    showSectionHeader: props.showSectionHeader,
    renderSectionHeader: props.renderSectionHeader,
    withSectionHeaderPadding: props.withSectionHeaderPadding,
    sectionClassName: props.sectionClassName,
    sectionStyle: props.sectionStyle,
  };
}

interface ListBoxCoreSectionProps extends SectionLooks, Omit<OptionProps, "item" | "ref"> {
  readonly section: ListNode;
}

/** A group of options with a header, behind a line unless it is the first. */
function ListBoxCoreSection({
  section,
  showSectionHeader = false,
  renderSectionHeader,
  withSectionHeaderPadding = false,
  sectionClassName,
  sectionStyle,
  ...optionProps
}: ListBoxCoreSectionProps) {
  const { collection } = optionProps.state;
  // In a horizontal list the sections stand side by side, so the line between them is vertical.
  const isInRow = optionProps.orientation === "horizontal";
  const headerRef = useRef<HTMLElement>(null);
  // The hook only needs to know whether there is a heading, to decide if the group is labelled by
  // the heading's id. A custom renderer is therefore called twice per render, here with empty
  // props and below with the real ones, and must have no side effects.
  const { itemProps, headingProps, groupProps } = useListBoxSection({
    heading:
      showSectionHeader && (renderSectionHeader?.(section, headerRef, {}) || section.rendered),
    "aria-label": section["aria-label"],
  });
  // An empty section passes this check and draws no options; only a missing result throws.
  const children = collection.getChildren?.(section.key);
  if (!children) throw new Error("children must be defined");
  // The node's value is the entry it was made from. The check narrows it to a section, the type
  // that the class name and style callbacks take.
  const { value } = section;
  if (!value || !("children" in value)) throw new Error("section must be a ListSection");
  // The collection counts a section before its options, so its first key is that of the leading
  // section: in the gallery "swift" gets no line and "thorough" does. The caller's `sectionStyle`
  // is spread last and overrides the hook's styles.
  return (
    <>
      {section.key !== collection.getFirstKey() && (
        <Separator UNSAFE_omitRole orientation={isInRow ? "vertical" : "horizontal"} />
      )}
      <li
        {...itemProps}
        className={joinClassNames(
          sectionClass,
          resolveValue(sectionClassName, value),
          "PlinthUI-ListBox-Section",
        )}
        style={{ ...itemProps.style, ...resolveValue(sectionStyle, value) }}
      >
        {showSectionHeader &&
          section.rendered &&
          (renderSectionHeader?.(section, headerRef, headingProps) || (
            <Box
              {...headingProps}
              ref={headerRef as RefObject<HTMLDivElement | null>}
              className={joinClassNames(
                sectionHeaderVariants({ isIndented: withSectionHeaderPadding }),
                "PlinthUI-ListBox-SectionHeader",
              )}
              typography="label.md.medium"
            >
              {section.rendered}
            </Box>
          ))}
        <ul {...groupProps} className={sectionListClass}>
          {[...children].map((item) => (
            <Option {...optionProps} key={item.key} item={item} />
          ))}
        </ul>
      </li>
    </>
  );
}
