import {
  memo,
  type ReactNode,
  type Ref,
  type RefObject,
  useContext,
  useEffect,
  useMemo,
} from "react";
import {
  type Key,
  MenuTrigger,
  RootMenuTriggerStateContext,
  type Selection,
  type SelectionMode,
} from "react-aria-components/Menu";
import { PopoverContext } from "react-aria-components/Popover";
import { useSlottedContext } from "react-aria-components/slots";
import { ActionButton } from "../buttons/action-button.tsx";
import { usePortalContainer } from "../overlays/portal.tsx";
import type { PopoverContentProps } from "../popover/popover.tsx";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import type { ListEntry, ListOptionLooks } from "./list-option.tsx";
import {
  MenuList,
  type MenuListProps,
  MenuPopover,
  type SelectionBySection,
} from "./render-menu-items.tsx";

type BySection<Value> = Readonly<Record<Key, Value>>;
type Keys = "all" | Iterable<Key>;

type PopoverProps = Pick<
  PopoverContentProps,
  | "placement"
  | "offset"
  | "crossOffset"
  | "shouldFlip"
  | "shouldUpdatePosition"
  | "isNonModal"
  | "boundaryElement"
  | "boundaryAxis"
  | "horizontalBoundaryBehavior"
  | "portalContainer"
>;

interface MenuTriggerOptions {
  readonly isDisabled?: boolean;
  /** What the default trigger says, which may depend on whether the menu is open. */
  readonly triggerLabel?: ReactNode | ((isOpen: boolean) => ReactNode);
  /** Draws the trigger. Its button must take over all of `buttonProps`. */
  readonly renderTrigger?: (trigger: MenuTriggerRenderProps) => ReactNode;
}

export interface MenuTriggerRenderProps {
  readonly buttonProps: {
    readonly isDisabled: boolean;
    readonly label: ReactNode;
    readonly isOpen: boolean;
    readonly className: string;
  };
  readonly ref: Ref<HTMLElement>;
}

export interface MenuProps
  extends PopoverProps,
    MenuTriggerOptions,
    ListOptionLooks,
    Omit<
      MenuListProps,
      keyof MenuSelection | keyof PopoverProps | "items" | "disabledKeys" | "selection"
    >,
    MenuSelection {
  readonly items: readonly ListEntry[];
  readonly isOpen?: boolean;
  readonly defaultOpen?: boolean;
  readonly onOpenChange?: (isOpen: boolean) => void;
  /** What opens the menu; "press" by default. */
  readonly trigger?: "press" | "longPress";
  /** Items that can be neither focused nor chosen, at any level. */
  readonly disabledKeys?: Iterable<Key>;
  /** A class of every option, before what `optionClassName` gives. */
  readonly itemClassName?: string;
}

/** One selection for the whole menu or, with records by the ids of sections, one for each section. */
interface MenuSelection {
  readonly selectionMode?: SelectionMode | BySection<SelectionMode>;
  readonly selectedKeys?: Keys | BySection<Keys>;
  readonly defaultSelectedKeys?: Keys | BySection<Keys>;
  /** Also gets the section, where each has a selection of its own. */
  readonly onSelectionChange?: (keys: Selection, section?: { readonly sectionId: Key }) => void;
  readonly disallowEmptySelection?: boolean;
}

/** A button that opens a list of actions or choices. */
export const Menu = memo(function Menu({
  items,
  isOpen,
  defaultOpen,
  onOpenChange,
  isDisabled = false,
  trigger = "press",
  triggerLabel,
  renderTrigger,
  placement = "bottom start",
  offset = 2,
  crossOffset,
  shouldFlip,
  shouldUpdatePosition,
  isNonModal,
  boundaryElement,
  boundaryAxis,
  horizontalBoundaryBehavior,
  portalContainer: givenContainer,
  selectionMode,
  selectedKeys,
  defaultSelectedKeys,
  onSelectionChange,
  disallowEmptySelection,
  disabledKeys,
  itemClassName,
  optionClassName,
  ...listProps
}: MenuProps) {
  const selection = {
    selectionMode,
    selectedKeys,
    defaultSelectedKeys,
    onSelectionChange,
    disallowEmptySelection,
  };
  const error = menuSelectionError(selection);
  if (error) throw new Error(error);
  const portalContainer = usePortalContainer(givenContainer);
  const disabledKeySet = useMemo(() => new Set(disabledKeys), [disabledKeys]);
  const className = useMemo(
    () => combineClassNames(itemClassName, optionClassName),
    [itemClassName, optionClassName],
  );
  return (
    <MenuTrigger
      isOpen={isOpen}
      defaultOpen={defaultOpen}
      onOpenChange={onOpenChange}
      trigger={isDisabled ? "press" : trigger}
    >
      <MyTrigger
        isDisabled={isDisabled}
        triggerLabel={triggerLabel}
        renderTrigger={renderTrigger}
      />
      <MenuPopover
        className="PlinthUI-Menu-Popover"
        {...{ placement, offset, crossOffset, shouldFlip, shouldUpdatePosition, isNonModal }}
        {...{ boundaryElement, boundaryAxis, horizontalBoundaryBehavior, portalContainer }}
      >
        <MenuList
          {...listProps}
          {...selectionProps(selection)}
          // The trigger gives the menu its name, unless there is another.
          aria-labelledby={listProps["aria-labelledby"] ?? (listProps["aria-label"] && "")}
          items={items}
          portalContainer={portalContainer}
          disabledKeys={disabledKeySet}
          optionClassName={className}
        />
      </MenuPopover>
    </MenuTrigger>
  );
});

function combineClassNames(
  itemClassName: string | undefined,
  optionClassName: ListOptionLooks["optionClassName"],
): ListOptionLooks["optionClassName"] {
  if (!itemClassName) return optionClassName;
  if (typeof optionClassName !== "function") return joinClassNames(itemClassName, optionClassName);
  return (item, state) => joinClassNames(itemClassName, optionClassName(item, state));
}

/** The selection as the list takes it: its own, or those of its sections. */
function selectionProps({
  selectionMode,
  ...selection
}: MenuSelection): Pick<MenuListProps, "selection" | "selectionMode"> {
  return typeof selectionMode === "object"
    ? { selection: { ...selection, modes: selectionMode } as SelectionBySection }
    : { ...selection, selectionMode };
}

/** What is wrong with the selection of a menu, if anything. */
function menuSelectionError({
  selectionMode,
  selectedKeys,
  defaultSelectedKeys,
}: Pick<MenuSelection, "selectionMode" | "selectedKeys" | "defaultSelectedKeys">):
  | string
  | undefined {
  const keys = [selectedKeys, defaultSelectedKeys].filter((each) => each != null);
  if (typeof selectionMode === "object") {
    return keys.every(isRecord)
      ? undefined
      : "Menu: an object `selectionMode` expects `selectedKeys`/`defaultSelectedKeys` to be records keyed by section id.";
  }
  return keys.some(isRecord)
    ? "Menu: a per-section `selectedKeys`/`defaultSelectedKeys` record requires the object form of `selectionMode`."
    : undefined;
}

function isRecord(value: unknown): boolean {
  return typeof value === "object" && value !== null && !(Symbol.iterator in value);
}

/** The trigger button of the enclosing menu. */
function MyTrigger({
  isDisabled = false,
  triggerLabel,
  renderTrigger = renderDefaultTrigger,
}: MenuTriggerOptions) {
  const isOpen = useContext(RootMenuTriggerStateContext)?.isOpen ?? false;
  const ref = useSlottedContext(PopoverContext)?.triggerRef as RefObject<HTMLElement | null>;
  const isNameless = !triggerLabel && renderTrigger === renderDefaultTrigger;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change that leaves it so is a new mistake
  useEffect(() => {
    if (!isNameless) return;
    console.warn(
      "The `triggerLabel` prop is required when no `renderTrigger` or `children` is provided.",
    );
  }, [triggerLabel, renderTrigger]);
  const label = resolveValue(triggerLabel, isOpen);
  return renderTrigger({
    buttonProps: { isDisabled, label, isOpen, className: "PlinthUI-Menu-Trigger" },
    ref,
  });
}

function renderDefaultTrigger({ buttonProps, ref }: MenuTriggerRenderProps) {
  return <ActionButton {...buttonProps} ref={ref} variant="popover" data-testid="menu-trigger" />;
}
