/*
 * Joins the navigation and the pane of one section, and holds the state that has to outlive a
 * pane: the current section, whether Advanced is revealed, and whether About was reached by going
 * back. The person changes the section through the navigation or a pane's callback, the host
 * through `initialSection` and `requestId`. Account status and host actions are passed straight on
 * to the panes that use them.
 */
import type { TavriAuthStatus } from "@kyr/desktop-protocol/records.ts";
import { type ReactNode, useState } from "react";
import { About } from "./about.tsx";
import { AccountSection } from "./account-section.tsx";
import { Acknowledgements } from "./acknowledgements.tsx";
import { ApiKeySection } from "./api-key-section.tsx";
import { McpServers } from "./mcp-servers.tsx";
import { PrivacySection } from "./privacy-section.tsx";
import { SandboxSection } from "./sandbox-section.tsx";
import {
  ADVANCED_GROUP,
  isAdvanced,
  navSection,
  SECTION_GROUPS,
  type SectionGroup,
  type SettingsSectionId,
} from "./sections.ts";

/** What the settings get from the screen that shows them. */
export interface SettingsProps {
  authStatus: TavriAuthStatus | null;
  onSignOut(): void;
  /** Without it, About offers no restart. */
  onRestartToUpdate?(): void;
  /** Without it, the account pane offers no change of plan. */
  onChoosePlan?(): void;
  /** The section to show first, and again whenever the value changes. */
  initialSection?: SettingsSectionId;
  /** A new value shows `initialSection` again, also when that has not changed. */
  requestId?: number;
}

/** The settings: the pane of one section beside the navigation, or below it in a narrow window. */
export function Settings({ initialSection = "mcp-servers", requestId, ...host }: SettingsProps) {
  const [section, setSection] = useState(initialSection);
  // Starts out revealed if the first section is an advanced one, which would otherwise have no
  // entry in the navigation.
  const [advancedUnlocked, setAdvancedUnlocked] = useState(isAdvanced(initialSection));
  const [returnedToAbout, setReturnedToAbout] = useState(false);
  // Each move sets the return flag anew. Only the way back from the acknowledgements passes
  // `true`, so About takes the focus to its link then and not on an ordinary visit.
  const show = (id: SettingsSectionId, isReturn = false) => {
    setSection(id);
    setReturnedToAbout(isReturn);
  };
  // Joins both props into one value to compare, such as "privacy:3". Moves by the person don't
  // touch it, so they last until the host asks again.
  const request = `${initialSection}:${requestId}`;
  const [lastRequest, setLastRequest] = useState(request);
  // Sets state during the render, so React starts over before it shows the old section. Storing
  // the request first ends this after one round; without it the render would repeat until React
  // gives up.
  if (request !== lastRequest) {
    setLastRequest(request);
    show(initialSection);
    if (isAdvanced(initialSection)) setAdvancedUnlocked(true);
  }

  // These are only elements. Just the one picked below is mounted, so the others read nothing over
  // IPC. The `Record` type demands a pane for each section id.
  const panes: Record<SettingsSectionId, ReactNode> = {
    "mcp-servers": <McpServers />,
    sandbox: <SandboxSection />,
    account: (
      <AccountSection
        status={host.authStatus}
        onSignOut={host.onSignOut}
        onChoosePlan={host.onChoosePlan}
      />
    ),
    privacy: <PrivacySection />,
    about: (
      <About
        advancedUnlocked={advancedUnlocked}
        onUnlockAdvanced={() => setAdvancedUnlocked(true)}
        onOpenAcknowledgements={() => show("acknowledgements")}
        focusAcknowledgements={returnedToAbout}
        onRestartToUpdate={host.onRestartToUpdate}
      />
    ),
    acknowledgements: <Acknowledgements onBack={() => show("about", true)} />,
    "api-key": <ApiKeySection />,
  };
  const groups = advancedUnlocked ? [...SECTION_GROUPS, ADVANCED_GROUP] : SECTION_GROUPS;
  return (
    <div className="@container min-h-0 flex-1">
      <div className="ui-form flex h-full @max-lg:flex-col text-sm">
        <Navigation groups={groups} current={navSection(section)} onSelect={show} />
        <div
          key={section}
          className="relative min-h-0 min-w-0 flex-1 select-text overflow-y-auto px-6 @max-lg:px-4 py-7 @max-lg:py-4 lg:px-10"
        >
          <div className="motion-fade-enter flex max-w-160 flex-col gap-6">{panes[section]}</div>
        </div>
      </div>
    </div>
  );
}

interface NavigationProps {
  groups: readonly SectionGroup[];
  current: SettingsSectionId;
  onSelect(id: SettingsSectionId): void;
}

/**
 * Marks the entry equal to `current`, which the caller has already mapped, so the acknowledgements
 * mark About.
 */
function Navigation({ groups, current, onSelect }: NavigationProps) {
  return (
    <nav
      aria-label="Settings sections"
      className="flex w-56 @max-lg:w-auto shrink-0 flex-col @max-lg:flex-row gap-5 @max-lg:gap-0.5 overflow-y-auto @max-lg:border-r-0 border-r @max-lg:border-b px-3 @max-lg:py-2 py-6"
    >
      {groups.map(({ title, items }) => (
        <div key={title} className="flex flex-col @max-lg:flex-row gap-0.5">
          <div className="@max-lg:hidden px-2.5 pb-1 font-medium text-[11px] text-muted-foreground uppercase tracking-wider">
            {title}
          </div>
          {items.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              aria-current={id === current ? "page" : undefined}
              className="h-8 cursor-pointer whitespace-nowrap rounded-md px-2.5 text-left text-muted-foreground -outline-offset-2 transition-colors hover:bg-muted/60 hover:text-foreground aria-[current]:bg-muted aria-[current]:font-medium aria-[current]:text-foreground"
              onClick={() => onSelect(id)}
            >
              {label}
            </button>
          ))}
        </div>
      ))}
    </nav>
  );
}
