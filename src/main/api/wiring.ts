import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import { createAppMethods } from "./wiring-app.ts";
import { createWiringContext, type DesktopServices } from "./wiring-context.ts";
import { createDeskMethods } from "./wiring-desk.ts";
import { createJobMethods } from "./wiring-jobs.ts";
import { createSettingsMethods } from "./wiring-settings.ts";

/**
 * Everything that pages can ask of the main process, in one object. Its arguments have been checked
 * against the table of methods; what a method throws, the page gets as a typed failure.
 */
export function createDesktopApi(services: DesktopServices) {
  const context = createWiringContext(services);
  return {
    ...createJobMethods(context),
    ...createDeskMethods(context),
    ...createSettingsMethods(services),
    ...createAppMethods(services),
  } satisfies Partial<DesktopApi>;
}
