/*
 * Renders a row of tabs, optional action buttons and one panel, with selection, focus and ARIA
 * props from React Aria and React Stately. `Tabs` reads the props of its children into plain item
 * objects, and `TabsBase` builds the collection and the state from them. Each node of the
 * collection carries its item object as `value`, from which the tab buttons and the panel draw
 * their content. All of them share the one `state`. Removal is left to the caller: `onRemove` only
 * reports a key, and the tab goes when new children arrive without it.
 */
import { CloseIcon } from "@kyr/icons/icons-8.tsx";
import {
  Children,
  type CSSProperties,
  isValidElement,
  memo,
  type ReactElement,
  type ReactNode,
  type Ref,
  useEffect,
  useMemo,
  useRef,
} from "react";
import { mergeProps } from "react-aria/mergeProps";
import { useFocusRing } from "react-aria/useFocusRing";
import { useHover } from "react-aria/useHover";
import { useKeyboard } from "react-aria/useKeyboard";
import { type AriaTabListProps, useTab, useTabList, useTabPanel } from "react-aria/useTabList";
import { Item, type ItemProps } from "react-stately/Item";
import { type TabListState, useTabListState } from "react-stately/useTabListState";
import { ActionIconButton, type ActionIconButtonProps } from "../buttons/action-icon-button.tsx";
import type { ButtonIcon } from "../buttons/button-icon.ts";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import type { RootProps } from "../utils/root-props.ts";
import {
  actionClass,
  dividerClass,
  headerVariants,
  panelVariants,
  removeButtonVariants,
  tabListVariants,
  tabVariants,
} from "./tabs-styles.css.ts";

type Key = string | number;
type TabsVariant = "primary" | "ghost";

export interface TabItemProps {
  /** The key by which the tab is selected, disabled and removed. */
  readonly value: Key;
  readonly title: ReactNode;
  /** What the panel shows while the tab is selected. */
  readonly children: ReactNode;
  readonly icon?: ButtonIcon;
  readonly titleStyle?: CSSProperties;
  readonly titleClassName?: string;
  /** Applies to the panel, as do the next two props. */
  readonly className?: string;
  readonly style?: CSSProperties;
  readonly "data-block-id"?: string;
}

/** The props of a `TabItem` that its tab and panel use. */
export type TabContent = Partial<TabItemProps>;

/**
 * The library's node type, taken from the state; `selectedItem` is null when no tab is selected.
 */
type TabNode = NonNullable<TabListState<TabContent>["selectedItem"]>;

/**
 * The library speaks of keys, these props of values: the omitted names are replaced below, and
 * `TabsBase` maps them back. The other tab list props, such as `isDisabled`, pass through
 * unchanged.
 */
export interface TabsProps
  extends RootProps,
    Omit<
      AriaTabListProps<TabContent>,
      | "children"
      | "items"
      | "selectedKey"
      | "defaultSelectedKey"
      | "disabledKeys"
      | "onSelectionChange"
    > {
  /** The `TabItem`s. */
  readonly children: ReactNode;
  /**
   * When given, the caller owns the selection: a press only calls `onSelectionChange`, and the
   * shown tab changes with this prop.
   */
  readonly selectedValue?: Key;
  readonly defaultSelectedValue?: Key;
  readonly disabledValues?: Iterable<Key>;
  readonly onSelectionChange?: (value: Key) => void;
  /** "primary" by default. */
  readonly variant?: TabsVariant;
  /** Buttons that stand after the tabs. */
  readonly actions?: readonly ActionIconButtonProps[];
  /** Lets a person remove tabs. */
  readonly onRemove?: (value: Key) => void;
  /**
   * Applies to the row around both the tabs and the actions, not to the element that holds just
   * the tabs.
   */
  readonly tabHeaderClassName?: string;
  readonly tabHeaderStyle?: CSSProperties;
  readonly ref?: Ref<HTMLDivElement>;
}

/** A row of tabs and the panel of the selected one. */
export const Tabs = memo(function Tabs({ children, ...props }: TabsProps) {
  // Together with the module-level `renderItem`, this gives the collection the same inputs on each
  // render until `children` changes.
  const items = useMemo(() => itemsOf(children), [children]);
  return (
    <TabsBase {...props} items={items}>
      {renderItem}
    </TabsBase>
  );
});

/** Registers one tab with `Tabs`. */
export function TabItem({ value, title, children }: TabItemProps) {
  // `Tabs` reads the props of a `TabItem` element without rendering it, so these checks run when
  // the function itself is called or rendered. A value of 0 or "" passes this one, since only
  // `undefined` is refused; title and children must be truthy.
  if (value === undefined) throw new Error("TabItem requires a value prop");
  if (!title) throw new Error("TabItem requires a title prop");
  if (!children) throw new Error("TabItem requires children");
  return children;
}

/**
 * The library needs an `Item` for each node. What is drawn comes from the node's `value` instead,
 * so other item props, such as the icon, needn't be passed here.
 */
function renderItem({ title, children }: TabItemProps) {
  return <Item title={title}>{children}</Item>;
}

/**
 * `toArray` drops null, undefined and booleans, the first filter drops text, and the second drops
 * DOM elements such as `<b>`. Anything else counts as a tab, judged by its props alone. The
 * library takes the node's key from `id`, so the values must be unique among the tabs.
 */
function itemsOf(children: ReactNode) {
  return Children.toArray(children)
    .filter((child) => isValidElement<TabItemProps>(child))
    .filter(({ type }) => typeof type !== "string")
    .map(({ props }) => ({ ...props, id: props.value }));
}

export interface TabsBaseProps<Content extends TabContent> extends Omit<TabsProps, "children"> {
  /** The tabs' contents, each with its key as `id` or `key`. */
  readonly items: Iterable<Content>;
  /** Creates the collection item for one of them. */
  readonly children: (item: Content) => ReactElement<ItemProps<Content>>;
}

/** The same for tabs that come from a list. */
function TabsBase<Content extends TabContent>({
  selectedValue,
  defaultSelectedValue,
  disabledValues,
  variant = "primary",
  actions = [],
  onRemove,
  className,
  style,
  tabHeaderClassName,
  tabHeaderStyle,
  ref,
  "data-block-id": blockId,
  "data-block-class": blockClass,
  ...listProps
}: TabsBaseProps<Content>) {
  // Both the state and the ARIA hook get these. An undefined `selectedKey` leaves the selection to
  // the state, which starts from `defaultSelectedKey` or else picks a tab itself.
  const options = {
    ...listProps,
    selectedKey: selectedValue,
    defaultSelectedKey: defaultSelectedValue,
    disabledKeys: disabledValues,
  };
  const state = useTabListState<Content>(options);
  // Must stay after `useTabListState`: effects of one component run in call order, so the
  // neighbour is selected after the library has made its own choice.
  useSelectionAfterRemoval(state, selectedValue !== undefined);
  const tabListRef = useRef<HTMLDivElement>(null);
  const { tabListProps } = useTabList(options, state, tabListRef);
  const tabs = [...state.collection];
  // A node has its item object as `value` only if it was made from `items`, and the tab button
  // can't draw itself without one.
  if (tabs.some(({ value }) => !value)) throw new Error("TabItem requires a value prop");
  return (
    <div
      ref={ref}
      className={joinClassNames("PlinthUI-Tabs", className)}
      style={style}
      data-block-id={blockId}
      data-block-class={blockClass}
    >
      <div
        className={joinClassNames(headerVariants({ variant }), tabHeaderClassName)}
        style={tabHeaderStyle}
      >
        <div {...tabListProps} ref={tabListRef} className={tabListVariants({ variant })}>
          {tabs.map((item) => (
            <TabButton
              key={item.key}
              item={item}
              state={state}
              variant={variant}
              onRemove={onRemove}
            />
          ))}
        </div>
        {actions.map((action, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the buttons have nothing else to tell them apart
          <div key={position} className={actionClass}>
            <ActionIconButton
              variant="secondary"
              size="sm"
              {...action}
              className={(uiState) =>
                joinClassNames(
                  position > 0 && dividerClass,
                  resolveValue(action.className, uiState),
                )
              }
            />
          </div>
        ))}
      </div>
      <TabPanel key={state.selectedItem?.key} state={state} />
    </div>
  );
}

/**
 * When the selected tab is removed, its neighbour gets the focus, but the library selects the first
 * tab. This selects the neighbour too, unless the selection is the caller's.
 */
function useSelectionAfterRemoval(state: TabListState<TabContent>, isControlled: boolean): void {
  const { collection, selectedKey, selectionManager } = state;
  const lastSelected = useRef(selectedKey);
  useEffect(() => {
    // Read before the ref is overwritten: the key selected at the previous run shows whether that
    // tab has gone. With "Page 3" selected and removed, `getItem` finds nothing, the focused key
    // is "Page 4", and that gets selected. When an unselected tab is removed, the last key is
    // still in the collection and nothing happens.
    const last = lastSelected.current;
    lastSelected.current = selectedKey;
    const isRemoved = last !== null && !collection.getItem(last);
    const { focusedKey } = selectionManager;
    if (isRemoved && !isControlled && focusedKey !== null)
      selectionManager.setSelectedKeys([focusedKey]);
  }, [collection, selectedKey, selectionManager, isControlled]);
}

interface TabButtonProps {
  readonly item: TabNode;
  readonly state: TabListState<TabContent>;
  readonly variant?: TabsVariant;
  readonly onRemove?: (value: Key) => void;
}

function TabButton({ item, state, variant = "primary", onRemove }: TabButtonProps) {
  const { key, value } = item;
  if (!value) throw new Error("TabButton requires a value prop");
  const ref = useRef<HTMLDivElement>(null);
  const { tabProps, isSelected, isDisabled } = useTab({ key }, state, ref);
  const { hoverProps, isHovered } = useHover({ isDisabled });
  const { focusProps, isFocused, isFocusVisible } = useFocusRing();
  // `useKeyboard` stops each event that isn't explicitly passed on. Without `continuePropagation`,
  // the arrow keys, Home and End would never reach the tab list around this tab.
  const { keyboardProps } = useKeyboard({
    onKeyDown(event) {
      if (event.key === "Backspace" && onRemove) onRemove(key);
      else event.continuePropagation();
    },
  });
  // The flags are also passed to `tabVariants` when they are false, because some of its
  // combinations ask for `false`: the hover colour of a primary tab needs `isSelected: false`, and
  // leaving the flag out wouldn't match.
  const uiState = { isSelected, isDisabled, isFocused, isHovered, isFocusVisible };
  return (
    <div
      {...mergeProps(tabProps, hoverProps, focusProps, keyboardProps)}
      {...stateAttributes(uiState)}
      ref={ref}
      className={joinClassNames(
        tabVariants({ variant, isHovered, isSelected, isFocusVisible, isDisabled }),
        "PlinthUI-Tabs-TabButton",
        value.titleClassName,
      )}
      style={value.titleStyle}
    >
      <TabFace
        tabKey={key}
        icon={value.icon}
        title={value.title}
        isDisabled={isDisabled}
        isRemoveButtonShown={isSelected || isFocused || isHovered}
        onRemove={onRemove}
      />
    </div>
  );
}

interface TabFaceProps extends Pick<TabButtonProps, "onRemove"> {
  /**
   * Passed beside `onRemove` instead of a ready-made callback, which would be new on each render
   * and defeat the memo. React keeps the name `key` for itself.
   */
  readonly tabKey: Key;
  readonly icon?: ButtonIcon;
  readonly title?: ReactNode;
  readonly isDisabled: boolean;
  /**
   * One flag for selected, focused or hovered, so that selecting a tab already under the pointer
   * doesn't change the props.
   */
  readonly isRemoveButtonShown: boolean;
}

/** The content of a tab button. It isn't rendered again when other tabs are selected. */
const TabFace = memo(function TabFace({
  tabKey,
  icon: Icon,
  title,
  isDisabled,
  isRemoveButtonShown,
  onRemove,
}: TabFaceProps) {
  // The close button is outside the tab order; with the keyboard, a tab is removed by Backspace,
  // handled in `TabButton`.
  return (
    <>
      {Icon && <Icon size={20} />}
      {title}
      {onRemove && (
        <ActionIconButton
          elementType="div"
          icon={CloseIcon}
          variant="secondary"
          size="xxs"
          excludeFromTabOrder
          UNSAFE_isVisuallyInteractiveOnly
          isDisabled={isDisabled}
          onPress={() => onRemove(tabKey)}
          className={removeButtonVariants({ isShown: isRemoveButtonShown })}
        />
      )}
    </>
  );
});

/** The selected tab's content. Give it the tab's key, so that no panel takes over another's state. */
export function TabPanel({ state }: { readonly state: TabListState<TabContent> }) {
  const ref = useRef<HTMLDivElement>(null);
  const { tabPanelProps } = useTabPanel({}, state, ref);
  const { focusProps, isFocusVisible } = useFocusRing();
  const content = state.selectedItem?.value;
  // Nothing is selected, for instance when there are no tabs. The hooks stand above this return
  // because they must run on every render.
  if (!content) return null;
  return (
    <div
      {...mergeProps(tabPanelProps, focusProps)}
      ref={ref}
      className={joinClassNames(
        "Plinth-Tabs-TabPanel",
        panelVariants({ isFocusVisible }),
        content.className,
      )}
      style={content.style}
      data-block-id={content["data-block-id"]}
    >
      {content.children}
    </div>
  );
}
