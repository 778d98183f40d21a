import { CaretRightIcon } from "@kyr/icons/icons-8.tsx";
import { CheckmarkIcon as SmallCheckmarkIcon } from "@kyr/icons/icons-12.tsx";
import { CheckmarkIcon } from "@kyr/icons/icons-24.tsx";
import {
  type ComponentProps,
  type CSSProperties,
  createContext,
  memo,
  type ReactNode,
  useContext,
} from "react";
import { chain } from "react-aria/chain";
import { useLocale } from "react-aria/I18nProvider";
import type { PressEvent } from "react-aria/usePress";
import { ListBoxItem, type ListBoxItemProps } from "react-aria-components/ListBox";
import {
  type Key,
  MenuItem,
  type MenuItemProps,
  type MenuItemRenderProps,
} from "react-aria-components/Menu";
import { Text } from "react-aria-components/Text";
import type { ButtonIcon } from "../buttons/button-icon.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import { ListOptionElement } from "./list-option-element.tsx";
import {
  checkboxVariants,
  chevronVariants,
  descriptionVariants,
  iconClass,
  labelClass,
  markSlotClass,
  optionClass,
  optionRowClass,
  optionSurfaceVariants,
} from "./list-option-styles.css.ts";

/** An action of a menu, or something to choose in a menu or list box. */
export interface ListItem {
  readonly id: Key;
  /** The option's text, which type-ahead also searches. Never empty. */
  readonly label: string;
  readonly icon?: ButtonIcon;
  /** Stands at the end of the row. */
  readonly description?: string;
  /** Takes the place of the description. */
  readonly keyboardShortcut?: string;
  /** In a menu: the entries of the submenu that this item opens. */
  readonly items?: readonly ListEntry[];
}

/** A group of options. */
export interface ListSectionItem {
  readonly id: Key;
  readonly title?: string;
  readonly children?: readonly ListItem[];
}

export type ListEntry = ListItem | ListSectionItem;

/** An entry with a `children` field is a section, whatever the field holds. */
export function isListSection(entry: ListEntry): entry is ListSectionItem {
  return "children" in entry;
}

/** The component that these parts belong to, as their class names show it. */
export type ListComponentName = "ListBox" | "Menu";

/** The state of an option, for custom renderers. */
export type ListOptionState = Pick<
  MenuItemRenderProps,
  | "isHovered"
  | "isFocused"
  | "isFocusVisible"
  | "isPressed"
  | "isSelected"
  | "isDisabled"
  | "selectionMode"
> &
  Partial<Pick<MenuItemRenderProps, "hasSubmenu" | "isOpen">>;

type ByOption<Value> = Value | ((item: ListItem, state: ListOptionState) => Value);

/** How the options of a menu or list look. */
export interface ListOptionLooks {
  readonly optionClassName?: ByOption<string | undefined>;
  readonly optionStyle?: ByOption<CSSProperties | undefined>;
  /** Draws what is inside each option. */
  readonly renderOption?: (item: ListItem, state: ListOptionState) => ReactNode;
}

type KeyEvent = Parameters<NonNullable<ListBoxItemProps["onKeyDown"]>>[0];

interface ListOptionEvents {
  readonly onPress?: (event: PressEvent, itemId: Key) => void;
  readonly onKeyDown?: (event: KeyEvent, itemId: Key) => void;
}

/** Lets a component around a list listen for presses and keys on its options. */
export const ListOptionEventsContext = createContext<ListOptionEvents>({});

type ItemProps = Omit<
  ListBoxItemProps<ListItem> & MenuItemProps<ListItem>,
  "id" | "value" | "textValue" | "children" | "className" | "style" | "render" | "href"
>;

export interface ListOptionProps extends ListOptionLooks, ItemProps {
  readonly item: ListItem;
  readonly componentName?: ListComponentName;
}

/** One option of a menu or list box. */
export const ListOption = memo(function ListOption({
  item,
  componentName = "ListBox",
  optionClassName,
  optionStyle,
  renderOption = (_, state) => <DefaultContent {...{ item, componentName, state }} />,
  ...props
}: ListOptionProps) {
  const option = {
    ...props,
    ...useOptionEvents(item.id, props),
    id: item.id,
    value: item,
    textValue: item.label,
    className: (state: ListOptionState) =>
      joinClassNames(
        optionClass,
        `PlinthUI-${componentName}-Option`,
        resolveValue(optionClassName, item, state),
      ),
    style: (state: ListOptionState) => resolveValue(optionStyle, item, state),
    children: (state: ListOptionState) => renderOption(item, state),
  };
  if (componentName === "Menu") return <MenuItem {...option} />;
  return (
    <ListBoxItem
      {...option}
      render={(element) => (
        <ListOptionElement {...(element as ComponentProps<"div">)} itemId={item.id} />
      )}
    />
  );
});

function useOptionEvents(itemId: Key, props: ItemProps): Pick<ItemProps, "onPress" | "onKeyDown"> {
  const { onPress, onKeyDown } = useContext(ListOptionEventsContext);
  return {
    ...(onPress && {
      onPress: chain(props.onPress, (event: PressEvent) => onPress(event, itemId)),
    }),
    ...(onKeyDown && {
      onKeyDown: chain(props.onKeyDown, (event: KeyEvent) => {
        onKeyDown(event, itemId);
        // Menu items get native events, which propagate by default.
        event.continuePropagation?.();
      }),
    }),
  };
}

interface DefaultContentProps {
  readonly item: ListItem;
  readonly componentName: ListComponentName;
  readonly state: ListOptionState;
}

/** Passes only the props that the content shows, so that other changes don't render it again. */
function DefaultContent({ item, componentName, state }: DefaultContentProps) {
  return (
    <OptionDefault
      item={item}
      componentName={componentName}
      isSelected={state.isSelected}
      // An item whose submenu is open stays marked while the pointer is in there.
      isHovered={state.isHovered || (state.isOpen ?? false)}
      isFocusVisible={state.isFocusVisible}
      isDisabled={state.isDisabled}
      selectionMode={state.selectionMode}
      hasSubmenu={state.hasSubmenu}
    />
  );
}

export interface OptionDefaultProps
  extends Pick<
    ListOptionState,
    "isSelected" | "isHovered" | "isFocusVisible" | "isDisabled" | "selectionMode"
  > {
  readonly item: ListItem;
  readonly componentName?: ListComponentName;
  readonly hasSubmenu?: boolean;
  /** How a selected option is marked. */
  readonly selectionIcon?: "checkmark" | "checkbox";
}

/** The row that an option shows unless the caller draws its own. */
const OptionDefault = memo(function OptionDefault({
  item,
  isSelected,
  isHovered,
  isFocusVisible,
  isDisabled,
  selectionMode,
  componentName = "ListBox",
  hasSubmenu = false,
  selectionIcon = "checkmark",
}: OptionDefaultProps) {
  const { icon: Icon } = item;
  const detail = item.keyboardShortcut || item.description;
  return (
    <div
      className={joinClassNames(
        optionRowClass,
        optionSurfaceVariants({ isHovered, isFocusVisible, isDisabled }),
        `PlinthUI-${componentName}-OptionDefault`,
      )}
    >
      {selectionMode !== "none" &&
        (selectionIcon === "checkbox" ? (
          <span aria-hidden className={checkboxVariants({ isSelected, isDisabled })}>
            {isSelected && <SmallCheckmarkIcon size={12} />}
          </span>
        ) : (
          <span
            aria-hidden
            className={joinClassNames(
              markSlotClass,
              `PlinthUI-${componentName}-SelectionIndicator`,
            )}
          >
            {isSelected && <CheckmarkIcon size={24} />}
          </span>
        ))}
      {Icon && <Icon size={24} className={iconClass} />}
      <Text slot="label" className={labelClass}>
        {item.label}
      </Text>
      {hasSubmenu ? (
        <SubmenuChevron componentName={componentName} />
      ) : (
        detail && (
          <Text
            slot="description"
            className={joinClassNames(
              descriptionVariants({ isDisabled }),
              `PlinthUI-${componentName}-OptionDescription`,
            )}
          >
            {detail}
          </Text>
        )
      )}
    </div>
  );
});

/** Points at where the submenu opens. */
export function SubmenuChevron({
  componentName = "ListBox",
}: {
  readonly componentName?: ListComponentName;
}) {
  const { direction } = useLocale();
  return (
    <CaretRightIcon
      size={8}
      aria-hidden
      className={joinClassNames(
        chevronVariants({ isMirrored: direction === "rtl" }),
        `PlinthUI-${componentName}-SubmenuChevron`,
      )}
    />
  );
}
