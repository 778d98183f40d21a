/*
 * Shows the tabs with icons, actions, a disabled tab and removable tabs. `Primary`, `Ghost` and
 * `Disabled` vary one shared `Example`, while `Removable` keeps a list of its own and also serves
 * the browser tests.
 */
import { FolderIcon, PersonIcon, PlusIcon, RetryIcon } from "@kyr/icons/icons-24.tsx";
import { useState } from "react";
import { Box } from "../primitives/box.tsx";
import { TabItem, Tabs, type TabsProps } from "./tabs.tsx";

const ACTIONS = [
  { icon: PlusIcon, "aria-label": "Add" },
  { icon: RetryIcon, "aria-label": "Read again" },
];

/**
 * `props` are spread last, so a caller can replace the label and the disabled tabs.
 */
function Example(props: Partial<TabsProps>) {
  return (
    <Tabs aria-label="Sources" disabledValues={["c"]} {...props}>
      <TabItem value="a" title="Folder" icon={FolderIcon}>
        <Box paddingY="lg">What stands in the folder</Box>
      </TabItem>
      <TabItem value="b" title="Account" icon={PersonIcon}>
        <Box paddingY="lg">What the account has</Box>
      </TabItem>
      <TabItem value="c" title="Nobody">
        Never seen
      </TabItem>
    </Tabs>
  );
}

export function Primary() {
  return <Example actions={ACTIONS} />;
}

export function Ghost() {
  return <Example variant="ghost" />;
}

export function Disabled() {
  return (
    <>
      <Example isDisabled />
      <Example variant="ghost" isDisabled />
    </>
  );
}

/**
 * Each name is key, value and title at once, so the value passed to `onRemove` is enough to filter
 * the list. A tab disappears only because this state changes.
 */
export function Removable() {
  const [names, setNames] = useState(() => Array.from({ length: 14 }, (_, n) => `Page ${n + 1}`));
  return (
    <Tabs
      aria-label="Pages"
      onRemove={(removed) => setNames((all) => all.filter((name) => name !== removed))}
    >
      {names.map((name) => (
        <TabItem key={name} value={name} title={name}>
          <Box paddingY="lg">{name}</Box>
        </TabItem>
      ))}
    </Tabs>
  );
}
