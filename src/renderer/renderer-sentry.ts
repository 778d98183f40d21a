import { MAX_REPORT_VALUE_LENGTH, NO_PERSONAL_DATA } from "@kyr/desktop-protocol/crash-reports.ts";
import {
  type Breadcrumb,
  BrowserClient,
  breadcrumbsIntegration,
  captureException,
  dedupeIntegration,
  defaultStackParser,
  eventFiltersIntegration,
  globalHandlersIntegration,
  linkedErrorsIntegration,
  setCurrentClient,
} from "@sentry/browser";

/** The client works only with a DSN. Nothing is sent there. */
const PLACEHOLDER_DSN = "https://page@relay.invalid/1";

/** Starts the page's crash client, which hands every event to the main process. */
export function initRendererSentry(): void {
  const client = new BrowserClient({
    dsn: PLACEHOLDER_DSN,
    transport: () => ({ send: async () => ({}), flush: async () => true }),
    stackParser: defaultStackParser,
    integrations: [
      eventFiltersIntegration(),
      breadcrumbsIntegration(),
      globalHandlersIntegration(),
      linkedErrorsIntegration(),
      dedupeIntegration(),
    ],
    dataCollection: NO_PERSONAL_DATA,
    sendClientReports: false,
    maxValueLength: MAX_REPORT_VALUE_LENGTH,
    beforeBreadcrumb: withoutContent,
    beforeSend({ sdkProcessingMetadata: _, ...event }) {
      globalThis.kyrCrashRelay?.send(JSON.stringify(event));
      return null;
    },
  });
  setCurrentClient(client);
  client.init();
}

/** Reports what a component threw while rendering. */
export function reportRenderError(error: unknown, componentStack: string): void {
  captureException(error, { contexts: { react: { componentStack } } });
}

function withoutContent({ message: _message, data: _data, ...crumb }: Breadcrumb) {
  return /^(?:console|log)(?:\.|$)/i.test(crumb.category ?? "") ? null : crumb;
}
