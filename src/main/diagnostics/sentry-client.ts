import { MAX_REPORT_VALUE_LENGTH, NO_PERSONAL_DATA } from "@kyr/desktop-protocol/crash-reports.ts";
import type { DesktopApp } from "@kyr/shell/app.ts";
import {
  addBreadcrumb,
  childProcessIntegration,
  defaultStackParser,
  eventFiltersIntegration,
  linkedErrorsIntegration,
  makeNodeTransport,
  NodeClient,
  nodeContextIntegration,
  setCurrentClient,
} from "@sentry/node";
import { keepSentryBreadcrumb, SHELL_CATEGORY } from "./sentry-breadcrumbs.ts";
import { finalizeSentryEvent } from "./sentry-event.ts";

type Integration = ReturnType<NodeClient["getOptions"]>["integrations"][number];

/** What the crash client needs of the app. */
export type ReportedApp = Pick<DesktopApp, "name" | "version" | "appFolder" | "on">;

/**
 * Integrations that are turned off. The fatal path captures uncaught errors itself, and local
 * variables and console output may hold the person's data.
 */
const DISABLED = [
  "OnUncaughtException",
  "OnUnhandledRejection",
  "LocalVariables",
  "LocalVariablesAsync",
  "Console",
];

/** The exit events of the shell's processes that are reported. */
const PROCESS_EXIT_EVENTS = [
  "abnormal-exit",
  "crashed",
  "oom",
  "launch-failed",
  "integrity-failure",
];
const PROCESS_NAMES = { page: "renderer", browser: "Unknown" };
const SHELL_EVENTS = [
  "page-created",
  "window-all-closed",
  "activate",
  "open-url",
  "before-quit",
] as const;

/** Starts the crash client, enabled: one that starts disabled would never install its integrations. */
export function startSentryClient(app: ReportedApp, dsn: string, collectionEnabled: () => boolean) {
  const client = new NodeClient({
    dsn,
    release: sentryReleaseName(app.name, app.version),
    transport: makeNodeTransport,
    stackParser: defaultStackParser,
    integrations: selectSentryIntegrations(baseIntegrations(app), shellProcessIntegration(app)),
    tracePropagationTargets: [],
    dataCollection: NO_PERSONAL_DATA,
    includeServerName: false,
    sendClientReports: false,
    enableRuntimeChannelInjection: false,
    maxValueLength: MAX_REPORT_VALUE_LENGTH,
    beforeBreadcrumb: keepSentryBreadcrumb,
    beforeSend(event, hint) {
      if (!collectionEnabled()) return null;
      hint.attachments = [];
      return finalizeSentryEvent(event, app.appFolder, hint);
    },
  });
  // The client would send its own failures past `beforeSend`, unfiltered.
  client.addEventProcessor((event, hint) => (hint.data?.__sentry__ ? null : event));
  setCurrentClient(client);
  client.init();
  return client;
}

/** The release's name, in the characters that the service allows. */
export function sentryReleaseName(productName: string, version: string): string {
  return `${productName.replace(/\W/g, "-")}@${version}`;
}

/**
 * Lists the integrations explicitly, because the library's default list is slow to load and sends
 * sessions unfiltered.
 */
function baseIntegrations(app: ReportedApp): Integration[] {
  const shellEvents: Integration = {
    name: "ShellEvents",
    setup() {
      for (const event of SHELL_EVENTS) {
        app.on(event, () => addBreadcrumb({ category: SHELL_CATEGORY }));
      }
    },
  };
  return [
    eventFiltersIntegration(),
    linkedErrorsIntegration(),
    nodeContextIntegration({ app: false, device: false, culture: false, cloudResource: false }),
    childProcessIntegration(),
    shellEvents,
  ];
}

/**
 * Drops the disabled integrations, and replaces the default one of the same name with
 * `childProcess`.
 */
export function selectSentryIntegrations(defaults: Integration[], childProcess: Integration) {
  if (!defaults.some(({ name }) => name === childProcess.name)) {
    throw new Error(
      `Sentry has no default "${childProcess.name}" integration to replace: the SDK renamed it, so process crashes would go unreported`,
    );
  }
  return defaults
    .filter(({ name }) => allowSentryIntegration(name))
    .map((integration) => (integration.name === childProcess.name ? childProcess : integration));
}

function allowSentryIntegration(name: string): boolean {
  return !DISABLED.includes(name);
}

/** Watches the shell's processes; the library's own integration watches the children of Node. */
function shellProcessIntegration(app: ReportedApp): Integration {
  return {
    name: "ChildProcess",
    setup(client) {
      app.on("process-gone", ({ kind, reason }) => {
        if (!PROCESS_EXIT_EVENTS.includes(reason)) return;
        const message = `'${PROCESS_NAMES[kind]}' process exited with '${reason}'`;
        client.captureEvent({ level: "fatal", message });
      });
    },
  };
}
