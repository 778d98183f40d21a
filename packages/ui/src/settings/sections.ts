/** The panes of the settings. */
export type SettingsSectionId =
  "mcp-servers" | "sandbox" | "account" | "api-key" | "privacy" | "about" | "acknowledgements";

/** A caption of the navigation with its entries. */
export interface SectionGroup {
  title: string;
  items: readonly { id: SettingsSectionId; label: string }[];
}

/** The groups that the navigation always shows. */
export const SECTION_GROUPS: readonly SectionGroup[] = [
  {
    title: "Agent",
    items: [
      { id: "mcp-servers", label: "MCP servers" },
      { id: "sandbox", label: "Sandbox" },
    ],
  },
  { title: "Account", items: [{ id: "account", label: "Tavri account" }] },
  {
    title: "Support",
    items: [
      { id: "privacy", label: "Privacy" },
      { id: "about", label: "About" },
    ],
  },
];

/** The group that is hidden until the person reveals it from About. */
export const ADVANCED_GROUP: SectionGroup = {
  title: "Advanced",
  items: [{ id: "api-key", label: "Model providers" }],
};

/** The entry that the navigation marks while a section is shown. */
export function navSection(id: SettingsSectionId): SettingsSectionId {
  return id === "acknowledgements" ? "about" : id;
}

/** Whether a section belongs to the hidden group. */
export function isAdvanced(id: SettingsSectionId): boolean {
  return ADVANCED_GROUP.items.some((item) => item.id === id);
}
