/*
 * Renders one option of a list box, from its behaviour to its row. `Option` gets state and
 * handlers from react-aria, merges them with the caller's class and style, and passes the result
 * to `renderOption`, which by default draws a `DefaultListOption`. Where the list has both drag
 * and drop state, `DraggableListOption` stands in between and receives the drawing as a function,
 * so that drag props can still be merged in. Whatever draws the option must put `optionProps` and
 * the ref on its element, or the option loses its behaviour.
 */
import { CheckmarkIcon } from "@kyr/icons/icons-24.tsx";
import { type CSSProperties, type HTMLAttributes, type ReactNode, type Ref, useMemo } from "react";
import { mergeProps } from "react-aria/mergeProps";
import { useHover } from "react-aria/useHover";
import { type OptionAria, useOption } from "react-aria/useListBox";
import { useObjectRef } from "react-aria/useObjectRef";
import type { Node } from "react-stately";
import type { DraggableCollectionState } from "react-stately/useDraggableCollectionState";
import type { DroppableCollectionState } from "react-stately/useDroppableCollectionState";
import type { ListState } from "react-stately/useListState";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import { detailVariants } from "./list-box-styles.css.ts";
import type { ListEntry, ListItem } from "./list-option.tsx";
import {
  iconClass,
  labelClass,
  markSlotClass,
  optionClass,
  optionRowClass,
  optionSurfaceVariants,
} from "./list-option-styles.css.ts";
import { DraggableListOption, type DropIndicatorLooks } from "./use-list-reorder.tsx";

/**
 * The value of a node may be a section as well as an option; `itemOf` tells them apart.
 */
export type ListNode = Node<ListEntry>;

/** The state of an option, and the props that its element must have. */
export interface ListBoxOptionState extends OptionAria {
  readonly showSelectedIcon: boolean;
  readonly state: ListState<ListEntry>;
}

type InteractionState = Pick<
  OptionAria,
  "isFocusVisible" | "isSelected" | "isFocused" | "isDisabled" | "isPressed"
>;
/**
 * Either one value for the whole list or a function called per option. A function returning
 * `bird-${id}-${isSelected}`, for instance, gives "bird-2-true" for the selected option 2.
 */
type ByOption<Value> = Value | ((item: ListItem, state: InteractionState) => Value);

/** How the options of a list box look. */
export interface ListBoxOptionLooks {
  /** Draws an option, whose element takes over all `optionProps` and the ref. */
  readonly renderOption?: (
    item: ListNode,
    state: ListBoxOptionState,
    ref: Ref<HTMLLIElement>,
  ) => ReactNode;
  /** Keeps room for a check mark at the start of each row; true by default. */
  readonly showSelectedIcon?: boolean;
  readonly optionClassName?: ByOption<string | undefined>;
  readonly optionStyle?: ByOption<CSSProperties | undefined>;
}

export interface OptionProps extends ListBoxOptionLooks, DropIndicatorLooks {
  readonly item: ListNode;
  readonly state: ListState<ListEntry>;
  readonly dragState?: DraggableCollectionState;
  readonly dropState?: DroppableCollectionState;
  readonly orientation?: "vertical" | "horizontal";
  readonly ref?: Ref<HTMLLIElement>;
}

/** One option of a list box. */
export function Option({
  item,
  state,
  dragState,
  dropState,
  renderOption = renderDefaultOption,
  showSelectedIcon = true,
  optionClassName,
  optionStyle,
  ref: givenRef,
  ...indicatorProps
}: OptionProps) {
  // The hook and the drawn element have to share one ref, whether or not the caller gave one.
  const ref = useObjectRef(givenRef);
  const option = useOption({ key: item.key }, state, ref);
  // Throws for a section before anything is drawn, including when the caller has a `renderOption`
  // of its own.
  const value = itemOf(item, "ListSection should not be passed to ListOption");
  const looks = {
    className: resolveValue(optionClassName, value, option),
    style: resolveValue(optionStyle, value, option),
  };
  // The looks come last in the merge: class names are joined, while a style given by the caller
  // replaces an earlier one. The empty default serves the call without dragging, which has no drag
  // props.
  const render = (dragProps: HTMLAttributes<HTMLElement> = {}) => {
    const optionProps = mergeProps(option.optionProps, dragProps, looks);
    return renderOption(item, { ...option, optionProps, showSelectedIcon, state }, ref);
  };
  // Dragging takes both states; with one of them missing the option is drawn plainly.
  if (!dragState || !dropState) return render();
  return (
    <DraggableListOption {...indicatorProps} {...{ item, state, dragState, dropState }}>
      {render}
    </DraggableListOption>
  );
}

function itemOf({ value }: ListNode, complaint: string): ListItem {
  // Refuses a node without a value, a section, which has a title but no label, and an option whose
  // label is empty, such as `{ id: 1, label: "" }`.
  if (!value || !("label" in value) || !value.label) throw new Error(complaint);
  return value;
}

/**
 * This is called as a plain function, so the hooks of the default row live in a component of their
 * own.
 */
const renderDefaultOption: NonNullable<ListBoxOptionLooks["renderOption"]> = (
  item,
  { optionProps, ...state },
  ref,
) => <DefaultListOption {...state} item={item} liProps={optionProps} ref={ref} />;

export interface DefaultListOptionProps extends Omit<ListBoxOptionState, "optionProps"> {
  readonly item: ListNode;
  readonly liProps: HTMLAttributes<HTMLElement>;
  /** Stands below the row. */
  readonly description?: ReactNode;
  readonly ref?: Ref<HTMLLIElement>;
}

/**
 * Created once, so React meets the same element at each rendering and can skip drawing it again.
 */
const CHECK_MARK = <CheckmarkIcon size={24} />;

/** The row that an option shows unless the caller draws its own. */
function DefaultListOption({
  item,
  liProps,
  state,
  showSelectedIcon,
  description,
  descriptionProps,
  labelProps,
  isDisabled,
  isFocusVisible,
  isSelected,
  isFocused,
  isPressed,
  ref,
}: DefaultListOptionProps) {
  // The capital letter in `Icon` matters: JSX would take a lower-case name for an HTML tag.
  const { label, icon: Icon } = itemOf(item, "Item cannot be a section");
  // All options render when one changes; the memo spares their icons.
  const icon = useMemo(() => Icon && <Icon size={24} className={iconClass} />, [Icon]);
  // Hover is tracked here rather than in `Option`, so an option drawn by the caller has to track
  // its own. A disabled option doesn't report it.
  const { hoverProps, isHovered } = useHover({ isDisabled });
  const { collection, selectionManager } = state;
  // The `className` below replaces the one spread from `liProps`, which is why that one is listed
  // again among the joined classes. In a flat list with a single option, the row is both first and
  // last.
  return (
    <li
      {...mergeProps(liProps, hoverProps)}
      {...stateAttributes({
        isSelected,
        isDisabled,
        isFocused,
        isHovered,
        isPressed,
        isFocusVisible,
      })}
      data-selection-mode={selectionManager.selectionMode}
      ref={ref}
      className={joinClassNames(
        optionClass,
        optionSurfaceVariants({
          isHovered,
          isFocusVisible,
          isDisabled,
          isFirst: item.key === collection.getFirstKey(),
          isLast: item.key === collection.getLastKey(),
        }),
        liProps.className,
        "PlinthUI-ListBox-Option",
      )}
    >
      <div className={optionRowClass}>
        {showSelectedIcon && (
          <span aria-hidden className={markSlotClass}>
            {isSelected && CHECK_MARK}
          </span>
        )}
        {icon}
        <span {...labelProps} className={labelClass}>
          {label}
        </span>
      </div>
      {description && (
        <span {...descriptionProps} className={detailVariants({ isDisabled })}>
          {description}
        </span>
      )}
    </li>
  );
}
