/*
 * Turns plain list entries into a menu whose submenus can nest, and gives each level its popover.
 * MenuList hands its entries to renderMenuItems, which wraps an entry that has `items` in a
 * submenu trigger with another MenuList inside, so the two call each other until no nested items
 * are left. Looks, action, disabled keys and section selections go down through one options
 * object. MenuPopover reads its trigger and open state from contexts, so it has to stand inside a
 * menu or submenu trigger.
 */
import {
  type ReactElement,
  type Ref,
  type RefObject,
  useContext,
  useEffect,
  useEffectEvent,
} from "react";
import { mergeProps } from "react-aria/mergeProps";
import { OverlayTriggerStateContext } from "react-aria-components/Dialog";
import {
  type Key,
  Menu,
  type MenuProps,
  RootMenuTriggerStateContext,
  type Selection,
  type SelectionMode,
  SubmenuTrigger,
} from "react-aria-components/Menu";
import { PopoverContext } from "react-aria-components/Popover";
import { useSlottedContext } from "react-aria-components/slots";
import type { OverlayTriggerState } from "react-stately/useOverlayTriggerState";
import { PopoverContent, type PopoverContentProps } from "../popover/popover.tsx";
import { joinClassNames } from "../styles/join-class-names.ts";
import {
  isListSection,
  type ListEntry,
  type ListItem,
  ListOption,
  type ListOptionLooks,
} from "./list-option.tsx";
import { ListSection, type SectionSelection } from "./list-section.tsx";
import { menuClass } from "./menu-styles.css.ts";

type KeysBySection = Readonly<Record<Key, Iterable<Key>>>;

/** The selections of a menu whose sections have one each, by the ids of the sections. */
export interface SelectionBySection {
  /**
   * A section whose id is missing here gets no selection of its own, even if `selectedKeys` names
   * it.
   */
  readonly modes: Readonly<Record<Key, SelectionMode>>;
  readonly selectedKeys?: KeysBySection;
  readonly defaultSelectedKeys?: KeysBySection;
  readonly onSelectionChange?: (keys: Selection, section: { readonly sectionId: Key }) => void;
  readonly disallowEmptySelection?: boolean;
}

export interface MenuItemsOptions extends ListOptionLooks {
  readonly onAction?: (key: Key) => void;
  readonly disabledKeys: ReadonlySet<Key>;
  readonly contentClassName?: string;
  readonly selection?: SelectionBySection;
}

/** Makes the elements of a menu, with all submenus, out of plain items. */
function renderMenuItems(
  entries: readonly ListEntry[],
  portalContainer: Element | undefined,
  options: MenuItemsOptions,
): ReactElement[] {
  const { optionClassName, optionStyle, renderOption } = options;
  // `as const` keeps the component name a literal type instead of widening it to `string`.
  const looks = { componentName: "Menu", optionClassName, optionStyle, renderOption } as const;
  return entries.map((entry, index) => {
    if (isListSection(entry)) {
      return (
        <ListSection
          {...looks}
          {...selectionOfSection(entry.id, options)}
          key={entry.id}
          section={entry}
          isFirstCollectionItem={index === 0}
          showSectionHeader={Boolean(entry.title)}
        />
      );
    }
    // An entry without `items` ends the recursion. An empty array is truthy, so it still makes a
    // submenu, with nothing in it.
    if (!entry.items) return <ListOption {...looks} key={entry.id} item={entry} />;
    return (
      <SubmenuTrigger key={entry.id}>
        <ListOption {...looks} item={entry} />
        <MenuPopover className="PlinthUI-Menu-SubmenuPopover" portalContainer={portalContainer}>
          <MenuList {...options} items={entry.items} portalContainer={portalContainer} />
        </MenuPopover>
      </SubmenuTrigger>
    );
  });
}

/**
 * Picks one section's share out of the records. With modes `{ size: "single" }`, the section
 * "size" gets its props, while "color" gets undefined, which spreads to nothing.
 */
function selectionOfSection(
  sectionId: Key,
  { selection, disabledKeys }: MenuItemsOptions,
): SectionSelection | undefined {
  const selectionMode = selection?.modes[sectionId];
  // The mode "none" is a non-empty string and passes this check, so such a section still gets its
  // props.
  if (!selectionMode) return undefined;
  // Held in a constant so that the check for undefined also counts inside the arrow function
  // below.
  const { onSelectionChange } = selection;
  return {
    selectionMode,
    selectedKeys: selection.selectedKeys?.[sectionId],
    defaultSelectedKeys: selection.defaultSelectedKeys?.[sectionId],
    onSelectionChange: onSelectionChange && ((keys) => onSelectionChange(keys, { sectionId })),
    disabledKeys,
    disallowEmptySelection: selection.disallowEmptySelection,
  };
}

export interface MenuListProps
  extends MenuItemsOptions,
    Omit<MenuProps<ListItem>, "items" | "children" | "className" | "onAction" | "disabledKeys"> {
  readonly items: readonly ListEntry[];
  readonly portalContainer: Element | undefined;
  readonly ref?: Ref<HTMLDivElement>;
}

/** The list inside a menu's or submenu's popover. */
export function MenuList({
  items,
  portalContainer,
  selection,
  optionClassName,
  optionStyle,
  renderOption,
  contentClassName,
  ...menuProps
}: MenuListProps) {
  // Read from `menuProps` rather than taken out of it, because both the Menu and the entries need
  // them. Other Menu props, such as `selectionMode`, stay with this menu and do not reach its
  // submenus.
  const { onAction, disabledKeys } = menuProps;
  return (
    <Menu {...menuProps} className={joinClassNames(menuClass, contentClassName)}>
      {renderMenuItems(items, portalContainer, {
        onAction,
        disabledKeys,
        contentClassName,
        optionClassName,
        optionStyle,
        renderOption,
        selection,
      })}
    </Menu>
  );
}

/** The surface of the menu or submenu whose trigger is around it. */
export function MenuPopover(props: PopoverContentProps) {
  const { trigger, triggerRef, scrollRef, placement, isNonModal } =
    useSlottedContext(PopoverContext) ?? {};
  // The state of this level alone, while `root` below belongs to the whole tree of menus.
  const state = useContext(OverlayTriggerStateContext);
  const root = useContext(RootMenuTriggerStateContext);
  // Stands before the early return because hooks must run in the same order on every render; it
  // copes with a missing state itself.
  useEscapeBesideSubmenu(triggerRef, state);
  if (!state || !root) return null;
  const popoverProps = mergeProps(
    {
      trigger,
      triggerRef: triggerRef as RefObject<HTMLElement | null>,
      scrollRef,
      placement,
      isNonModal,
      shouldCloseOnInteractOutside: trigger === "SubmenuTrigger" ? isOutsideMenus : undefined,
    },
    props,
  );
  // A press beside the menus closes them all. Single submenus are closed by the menu they belong to.
  return <PopoverContent {...popoverProps} state={{ ...state, close: root.close }} />;
}

/** A submenu that the pointer opened leaves the focus in its parent. Escape closes it from there, too. */
function useEscapeBesideSubmenu(
  triggerRef: RefObject<Element | null> | undefined,
  state: OverlayTriggerState | null,
): void {
  const isOpen = state?.isOpen ?? false;
  // An effect event sees the latest state without being a dependency, so a new state object does
  // not attach the listener again.
  const close = useEffectEvent(() => state?.close());
  useEffect(() => {
    // The trigger of a submenu is an option inside its parent menu. A trigger with no menu around
    // it finds nothing here, and the effect does nothing.
    const parentMenu = triggerRef?.current?.closest<HTMLElement>('[role="menu"]');
    if (!isOpen || !parentMenu) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      // React listens further up, at its root, so stopping the event here keeps Escape from the
      // parent menu's own handlers, and one press closes one level.
      event.stopPropagation();
      close();
    };
    parentMenu.addEventListener("keydown", onKeyDown);
    return () => parentMenu.removeEventListener("keydown", onKeyDown);
  }, [triggerRef, isOpen]);
}

/**
 * Used for submenus: a press in the parent menu has a menu around it and so does not count as
 * outside, while a press on the bare page does.
 */
function isOutsideMenus(element: Element): boolean {
  return !element.closest('[role="menu"]');
}
