/*
 * Connects a list's state to React Aria's drag and drop hooks and renders the gaps an option can
 * be dropped into. The owner of the list calls `useListReorder` once, puts the returned
 * `collectionProps` on the list element, and hands `dragState` and `dropState` to a
 * `DraggableListOption` for each option. Those two state objects are what ties the options and
 * indicators to the list, so they must come from the same call. Nothing here changes the order of
 * the options.
 */
import {
  type CSSProperties,
  type HTMLAttributes,
  type ReactNode,
  type Ref,
  type RefObject,
  useRef,
} from "react";
import { useLocale } from "react-aria/I18nProvider";
import { ListDropTargetDelegate } from "react-aria/ListDropTargetDelegate";
import {
  type DragItem,
  type DragPreviewRenderer,
  useDraggableCollection,
  useDraggableItem,
} from "react-aria/useDraggableCollection";
import {
  type DroppableCollectionOptions,
  type ItemDropTarget,
  useDropIndicator,
  useDroppableCollection,
} from "react-aria/useDroppableCollection";
import type { Node } from "react-stately";
import {
  type DraggableCollectionState,
  useDraggableCollectionState,
} from "react-stately/useDraggableCollectionState";
import {
  type DroppableCollectionState,
  useDroppableCollectionState,
} from "react-stately/useDroppableCollectionState";
import type { ListState } from "react-stately/useListState";
import { compactAttributes } from "../primitives/attributes.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { dropIndicatorVariants } from "./list-box-styles.css.ts";
import type { ListEntry } from "./list-option.tsx";

/** The props of a list box for reordering by drag and drop. */
export interface ListDragProps
  extends Omit<
    DroppableCollectionOptions,
    "keyboardDelegate" | "dropTargetDelegate" | "onKeyDown"
  > {
  /** Lets options be dragged to another place in the list. Their owner moves them in `onReorder`. */
  readonly enableReorder?: boolean;
  /** The drag data that other drop targets receive; the options' texts by default. */
  readonly getItems?: (keys: Set<Key>) => DragItem[];
}

/**
 * Taken from `Node`, so that it stays the same key type that the collection uses.
 */
type Key = Node<unknown>["key"];
type Orientation = "vertical" | "horizontal";

interface ListReorderProps extends ListDragProps {
  readonly layout: "stack" | "grid";
  readonly orientation: Orientation;
  /**
   * Left out of `ListDragProps` and required here, because the code that calls the hook supplies
   * it rather than the user of the list.
   */
  readonly keyboardDelegate: DroppableCollectionOptions["keyboardDelegate"];
  readonly preview?: RefObject<DragPreviewRenderer | null>;
}

/** Lets the options of a list be dragged to other places in it, also by keyboard. */
export function useListReorder(
  props: ListReorderProps,
  state: ListState<ListEntry>,
  ref: RefObject<HTMLElement | null>,
) {
  const { collection, selectionManager } = state;
  const { layout, orientation, enableReorder = false, preview } = props;
  const { direction } = useLocale();
  // The hooks run even when reordering is off, since React needs the same hooks on every render.
  // `enableReorder` switches only the drag half; the drop hooks below get the caller's props
  // either way.
  const dragState = useDraggableCollectionState({
    collection,
    selectionManager,
    preview,
    isDisabled: !enableReorder,
    getItems: props.getItems ?? ((keys) => [...keys].map((key) => textItem(state, key))),
  });
  useDraggableCollection({}, dragState, ref);
  // The collection and selection manager come after the spread, so that dragging and dropping work
  // on the same list state.
  const dropState = useDroppableCollectionState({ ...props, collection, selectionManager });
  // Options inside sections are drop targets too.
  const nodes = [...collection.getKeys()].flatMap((key) => collection.getItem(key) ?? []);
  // Turns a pointer position into a drop target by measuring the options inside `ref`. It is built
  // on every render, so that it knows the current options. The direction matters where options lie
  // side by side: in a right-to-left locale, "before" is on the right.
  const dropTargetDelegate = new ListDropTargetDelegate(nodes, ref, {
    layout,
    orientation,
    direction,
  });
  const { collectionProps } = useDroppableCollection(
    { ...props, dropTargetDelegate },
    dropState,
    ref,
  );
  return { collectionProps, dragState, dropState };
}

/**
 * The default drag data for one option: its plain text. A key that isn't in the collection is an
 * error rather than an empty item, so `getItems` yields one item for each dragged key.
 */
function textItem({ collection }: ListState<ListEntry>, key: Key): DragItem {
  const item = collection.getItem(key);
  if (!item) throw new Error("Expected item to be defined.");
  return { "text/plain": item.textValue };
}

export interface DropIndicatorRenderProps {
  readonly dropIndicatorProps: HTMLAttributes<HTMLElement>;
  /** Hidden, also from screen readers: nothing is being dragged, or not to here. */
  readonly isHidden: boolean;
  /**
   * True while a drop would land at this very position. The default indicator turns it into a
   * style variant and a `data-drop-target` attribute.
   */
  readonly isDropTarget: boolean;
  readonly orientation: Orientation;
}

/** The appearance of the drop indicators. */
export interface DropIndicatorLooks {
  /**
   * Replaces the default `li`. It is called even when the indicator is hidden, so it has to check
   * `isHidden` itself, and it should attach the ref and `dropIndicatorProps` to the element it
   * returns.
   */
  readonly renderDropIndicator?: (
    state: DropIndicatorRenderProps,
    ref: Ref<HTMLLIElement>,
  ) => ReactNode;
  /**
   * Like the style below, this reaches only the default indicator; it isn't passed to a custom
   * `renderDropIndicator`.
   */
  readonly dropIndicatorClassName?: string;
  readonly dropIndicatorStyle?: CSSProperties;
}

interface DropIndicatorProps extends DropIndicatorLooks {
  readonly dropState: DroppableCollectionState;
  readonly target: ItemDropTarget;
  readonly orientation?: Orientation;
}

/** The drop indicator between two options. */
function DropIndicator({
  dropState,
  target,
  orientation = "vertical",
  dropIndicatorClassName,
  dropIndicatorStyle,
  renderDropIndicator = ({ dropIndicatorProps, isHidden, isDropTarget }, ref) =>
    isHidden ? null : (
      <li
        {...dropIndicatorProps}
        {...compactAttributes({ "data-drop-target": isDropTarget })}
        ref={ref}
        className={joinClassNames(
          dropIndicatorVariants({ orientation, isDropTarget }),
          "PlinthUI-DropIndicator",
          dropIndicatorClassName,
        )}
        style={dropIndicatorStyle}
      />
    ),
}: DropIndicatorProps) {
  // Shared by the hook and the rendered element: the hook finds the indicator in the page through
  // it.
  const ref = useRef<HTMLLIElement>(null);
  const indicator = useDropIndicator({ target }, dropState, ref);
  const { dropIndicatorProps, isHidden, isDropTarget } = indicator;
  // The role comes after the spread, so that it wins over one from the hook: a list box may
  // contain only options and groups of them.
  return renderDropIndicator(
    {
      dropIndicatorProps: { ...dropIndicatorProps, role: "option" },
      isHidden,
      isDropTarget,
      orientation,
    },
    ref,
  );
}

interface DraggableListOptionProps extends DropIndicatorLooks {
  readonly item: Node<ListEntry>;
  readonly state: ListState<ListEntry>;
  readonly dragState: DraggableCollectionState;
  readonly dropState: DroppableCollectionState;
  readonly orientation?: Orientation;
  /**
   * Renders the option itself. It must put the drag props on the option's element, or the option
   * can't be dragged.
   */
  readonly children: (dragProps: HTMLAttributes<HTMLElement>) => ReactNode;
}

/** An option with its drop indicators. */
export function DraggableListOption({
  item: { key },
  state,
  dragState,
  children,
  ...indicatorProps
}: DraggableListOptionProps) {
  const { dragProps } = useDraggableItem({ key }, dragState);
  // Each option draws the gap before it, and only the last of a run also draws the one after it.
  // Options A, B and C thus get four indicators: before A, before B, before C and after C. If
  // every option drew both, the gap between two neighbours would appear twice.
  const nextKey = state.collection.getKeyAfter(key);
  // A section that follows has no drop position before it.
  const isLast = nextKey === null || state.collection.getItem(nextKey)?.type === "section";
  return (
    <>
      <DropIndicator {...indicatorProps} target={{ type: "item", key, dropPosition: "before" }} />
      {children(dragProps)}
      {isLast && (
        <DropIndicator {...indicatorProps} target={{ type: "item", key, dropPosition: "after" }} />
      )}
    </>
  );
}
