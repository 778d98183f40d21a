import type { DesktopEvent, DesktopEventType } from "@kyr/desktop-protocol/events.ts";
import { desktop } from "./desktop.ts";

/** The listeners of the main window. Screens may still read an "ignored" event themselves. */
type Owner = "app" | "save" | "notices" | "ignored";

/** The module that handles each event of the main process. */
const EVENT_OWNERS = {
  "agent-updated": "app",
  "agent-removed": "app",
  "live-host-unavailable": "save",
  "viewer-meter-refused": "app",
  "document-edited": "save",
  "app-action-requested": "app",
  "external-document-open-requested": "app",
  "chat-appended": "app",
  "chat-updated": "app",
  "inbox-updated": "app",
  "words-changed": "ignored",
  "document-conflict": "save",
  "fs-changed": ["app", "save"],
  "document-index": "app",
  "save-requested": "save",
  "new-task-requested": "app",
  "auth-changed": "app",
  "tavri-refused": "app",
  "model-auth-changed": "app",
  "chat-seeded": "ignored",
  "chat-rewound": "ignored",
  "mcp-servers-skipped": "notices",
  "settings-requested": "notices",
  "update-downloaded": "notices",
  "chat-overlay-changed": "ignored",
  "api-key-changed": "ignored",
  "vud-api-key-changed": "ignored",
  "codex-login": "ignored",
  "billing-completed": "ignored",
} as const satisfies Record<DesktopEventType, Owner | readonly Owner[]>;

type OwnersIn<Row> = Row extends readonly Owner[] ? Row[number] : Row;

type EventTypeOf<O extends Owner> = {
  [Type in DesktopEventType]: O extends OwnersIn<(typeof EVENT_OWNERS)[Type]> ? Type : never;
}[DesktopEventType];

type EventOfType<Type> = Extract<DesktopEvent, { type: Type }>;

/** One handler for each event of an owner. The compiler refuses a table that lacks one. */
export type EventHandlers<O extends Owner> = {
  [Type in EventTypeOf<O>]: (event: EventOfType<Type>) => void;
};

/** Whether the owner acts on this event. Throws for a type that the table lacks. */
function isEventOf<O extends Owner>(
  owner: O,
  event: DesktopEvent,
): event is EventOfType<EventTypeOf<O>> {
  const row: Owner | readonly Owner[] | undefined = EVENT_OWNERS[event.type];
  if (row === undefined) throw new Error(`unhandled DesktopEvent type: ${JSON.stringify(event)}`);
  return typeof row === "string" ? row === owner : row.includes(owner);
}

/** Passes an owner's events to its handlers. Returns the function that unsubscribes. */
export function routeEvents<O extends Owner>(owner: O, handlers: EventHandlers<O>): () => void {
  const byType = handlers as unknown as Record<string, (event: DesktopEvent) => void>;
  return desktop().on((event) => {
    if (isEventOf(owner, event)) byType[event.type]!(event);
  });
}
