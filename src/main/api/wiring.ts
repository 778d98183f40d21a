/*
 * Builds the single object that answers the pages by spreading one group of methods after another
 * into a literal. A context is made from the services first and handed to the groups that take it,
 * while the start-up, update, overlay and settings groups work from the services alone. The
 * finished object passes through `withAnsweringFolders` together with the context's
 * `workspaceRootByAgent`.
 */
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import { withAnsweringFolders } from "./answering-folders.ts";
import { type AppServices, createAppMethods } from "./wiring-app.ts";
import { type CanvasMethodServices, createCanvasMethods } from "./wiring-canvas.ts";
import { type CitationServices, createCitationMethods } from "./wiring-citations.ts";
import { type ContextServices, createWiringContext } from "./wiring-context.ts";
import { createDeskMethods, type DeskServices } from "./wiring-desk.ts";
import { createDocumentMethods, type DocumentServices } from "./wiring-documents.ts";
import { createJobMethods, type JobServices } from "./wiring-jobs.ts";
import { createOverlayMethods, type OverlayServices } from "./wiring-overlay.ts";
import { createSettingsMethods, type SettingsServices } from "./wiring-settings.ts";
import { createStartupMethods, type StartupServices } from "./wiring-startup.ts";
import { createUpdateMethods, type UpdateServices } from "./wiring-updates.ts";
import { createViewerMethods, type ViewerMethodServices } from "./wiring-viewers.ts";
import { createWordMethods, type WordServices } from "./wiring-words.ts";

/** Each group of methods declares the services that it uses. */
type DesktopServices = ContextServices &
  JobServices &
  WordServices &
  DocumentServices &
  CitationServices &
  CanvasMethodServices &
  StartupServices &
  UpdateServices &
  DeskServices &
  OverlayServices &
  ViewerMethodServices &
  SettingsServices &
  AppServices;

/**
 * Everything that pages can ask of the main process, in one object. Its arguments have been checked
 * against the table of methods; what a method throws, the page gets as a typed failure.
 */
export function createDesktopApi(services: DesktopServices): DesktopApi {
  // Built once per call, so that the groups and the wrapper at the end work with the same
  // `workspaceRootByAgent`.
  const context = createWiringContext(services);
  // Kept in a variable because the app methods take the job methods too; both uses then share one
  // set.
  const jobMethods = createJobMethods(services, context);
  // Names must be unique across the groups: where two share one, the later spread silently
  // replaces the earlier.
  const api = {
    ...jobMethods,
    ...createWordMethods(services, context),
    ...createDocumentMethods(services, context),
    ...createCitationMethods(services, context),
    ...createCanvasMethods(services, context),
    ...createStartupMethods(services),
    ...createUpdateMethods(services),
    ...createDeskMethods(services, context),
    ...createViewerMethods(services, context),
    ...createOverlayMethods(services),
    ...createSettingsMethods(services),
    ...createAppMethods(services, jobMethods),
  };
  return withAnsweringFolders(api, context.workspaceRootByAgent);
}
