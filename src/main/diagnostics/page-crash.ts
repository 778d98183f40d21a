import { CRASH_REPORT_CHANNEL } from "@kyr/desktop-protocol/crash-reports.ts";
import type { DesktopShell } from "@kyr/shell/desktop-shell.ts";
import { z } from "zod";
import { captureCrashEvent } from "./sentry.ts";
import { lenientFrameSchema } from "./sentry-error-locator.ts";

const MAX_EVENT_LENGTH = 1_000_000;

/**
 * The fields that are copied from a page's event. Tags and release are excluded, because the main
 * process sets them.
 */
function pageEventSchema(toAppAddress: (url: string) => string) {
  const address = z.string().transform(toAppAddress);
  const frame = lenientFrameSchema.extend({
    filename: address.optional(),
    abs_path: address.optional(),
  });
  const exception = z.object({
    type: z.string().optional(),
    value: z.string().optional(),
    stacktrace: z.object({ frames: z.array(frame) }).optional(),
  });
  const breadcrumb = z.object({
    category: z.string().optional(),
    timestamp: z.number().optional(),
  });
  const image = z.object({
    type: z.literal("sourcemap"),
    code_file: address,
    debug_id: z.string(),
  });
  return z.object({
    level: z.enum(["fatal", "error", "warning", "info", "debug", "log"]).optional(),
    message: z.string().optional(),
    exception: z.object({ values: z.array(exception) }).optional(),
    breadcrumbs: z.array(breadcrumb).optional(),
    debug_meta: z.object({ images: z.array(image) }).optional(),
  });
}

/** Reports the errors that pages hand over, with their frames at the app's own addresses. */
export function relayPageCrashes(shell: Pick<DesktopShell, "messages" | "toAppAddress">): void {
  shell.messages.on(CRASH_REPORT_CHANNEL, (_page, text) => {
    if (typeof text !== "string" || text.length > MAX_EVENT_LENGTH) return;
    try {
      const event = pageEventSchema((url) => shell.toAppAddress(url)).parse(JSON.parse(text));
      captureCrashEvent({ ...event, platform: "javascript" });
    } catch {
      // A malformed report is dropped: a page must not be able to end the app with one.
    }
  });
}
