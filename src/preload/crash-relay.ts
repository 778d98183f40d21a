import { CRASH_REPORT_CHANNEL } from "@kyr/desktop-protocol/crash-reports.ts";
import { exposeGlobal, pageEndpoint } from "@kyr/shell/page-endpoint.ts";

/** Lets the page's crash client hand its events to the main process, which filters and sends them. */
export function installCrashRelay(): void {
  exposeGlobal("kyrCrashRelay", {
    send: (event: string) => void pageEndpoint().send(CRASH_REPORT_CHANNEL, event),
  });
}
