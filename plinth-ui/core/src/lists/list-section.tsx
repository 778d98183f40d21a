/*
 * Renders one group of options, with an optional header, for list boxes and menus alike.
 * `componentName` decides which react-aria section is used and goes into the global class names.
 * Selection props end at the section element, look props shape the section and its header, and
 * whatever is left goes to each option of the section. Whether the list is virtualized is read
 * from react-aria's collection context, not from a prop.
 */
import { type CSSProperties, memo, type ReactNode, useContext } from "react";
import { CollectionRendererContext } from "react-aria-components/CollectionBuilder";
import { Header } from "react-aria-components/Header";
import { ListBoxSection } from "react-aria-components/ListBox";
import {
  type Key,
  MenuSection,
  type Selection,
  type SelectionMode,
} from "react-aria-components/Menu";
import { Box } from "../primitives/box.tsx";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import { sectionListClass } from "./list-box-styles.css.ts";
import {
  type ListComponentName,
  ListOption,
  type ListOptionProps,
  type ListSectionItem,
} from "./list-option.tsx";
import {
  menuSectionClass,
  sectionHeaderVariants,
  virtualizedSeparatorClass,
} from "./list-section-styles.css.ts";

/**
 * Either one value for every section or a function of the section; `resolveValue` settles which
 * when the section renders.
 */
type BySection<Value> = Value | ((section: ListSectionItem) => Value);

/** How the sections of a menu or list look. */
export interface ListSectionLooks {
  readonly showSectionHeader?: boolean;
  /** Renders the header. Returning nothing keeps the default header. */
  readonly renderSectionHeader?: (section: ListSectionItem) => ReactNode;
  /** Aligns the default header with the labels of options that have a check mark. */
  readonly withSectionHeaderPadding?: boolean;
  readonly sectionClassName?: BySection<string | undefined>;
  readonly sectionStyle?: BySection<CSSProperties | undefined>;
}

/** The selection of a section that has one of its own. */
export interface SectionSelection {
  /**
   * Turns on the section's own selection. Without it the other five fields are dropped,
   * `disabledKeys` included.
   */
  readonly selectionMode?: SelectionMode;
  readonly selectedKeys?: "all" | Iterable<Key>;
  readonly defaultSelectedKeys?: "all" | Iterable<Key>;
  readonly onSelectionChange?: (keys: Selection) => void;
  readonly disabledKeys?: Iterable<Key>;
  readonly disallowEmptySelection?: boolean;
}

/**
 * `item` and `componentName` are left out of the option props because the section sets both on its
 * options itself.
 */
export interface ListSectionProps
  extends ListSectionLooks,
    SectionSelection,
    Omit<ListOptionProps, "item" | "componentName"> {
  readonly section: ListSectionItem;
  readonly componentName?: ListComponentName;
  /**
   * Matters only in a virtualized list, where the first section gets no separator. Left out, it
   * counts as false, so the line is drawn.
   */
  readonly isFirstCollectionItem?: boolean;
}

/** A group of options with a header. The remaining props are passed to its options. */
export const ListSection = memo(function ListSection({
  section,
  componentName = "ListBox",
  isFirstCollectionItem = false,
  showSectionHeader = false,
  renderSectionHeader,
  withSectionHeaderPadding = false,
  sectionClassName,
  sectionStyle,
  selectionMode,
  selectedKeys,
  defaultSelectedKeys,
  onSelectionChange,
  disabledKeys,
  disallowEmptySelection,
  ...optionProps
}: ListSectionProps) {
  const { isVirtualized } = useContext(CollectionRendererContext);
  const Section = componentName === "ListBox" ? ListBoxSection : MenuSection;
  // Stays undefined without a mode, and spreading undefined adds no props, so the section element
  // then gets no trace of a selection.
  const selection = selectionMode && {
    selectionMode,
    selectedKeys,
    defaultSelectedKeys,
    onSelectionChange,
    disabledKeys,
    disallowEmptySelection,
  };
  // The title names the group through `aria-label` even when no header is shown. The `||` falls
  // back to the default header for any falsy result of `renderSectionHeader`, so an empty string
  // or 0 does too. `optionProps` is spread first so that it can't replace the key, item or
  // component name.
  return (
    <Section
      {...selection}
      id={section.id}
      aria-label={section.title}
      className={joinClassNames(
        componentName === "Menu" ? menuSectionClass : sectionListClass,
        isVirtualized && !isFirstCollectionItem && virtualizedSeparatorClass,
        `PlinthUI-${componentName}-Section`,
        resolveValue(sectionClassName, section),
      )}
      style={resolveValue(sectionStyle, section)}
    >
      {showSectionHeader && (
        <Header className={`PlinthUI-${componentName}-SectionHeader`}>
          {renderSectionHeader?.(section) || (
            <Box
              className={joinClassNames(
                sectionHeaderVariants({ isIndented: withSectionHeaderPadding }),
                `PlinthUI-${componentName}-SectionHeaderDefault`,
              )}
              typography="label.md.semibold"
            >
              {section.title}
            </Box>
          )}
        </Header>
      )}
      {section.children?.map((item) => (
        <ListOption {...optionProps} key={item.id} item={item} componentName={componentName} />
      ))}
    </Section>
  );
});
