import type { SettingsSectionId } from "@kyr/agent-ui/settings/sections.ts";
import { createStore } from "./store.ts";

// What the main area shows while no job is selected. `jobs/navigation` switches between the screens.

/** Where a job works, as its header names it. */
export interface JobLocation {
  label: string;
  /** Present for a folder of the person's own. */
  fullPath?: string;
}

/** A job that the main process is still creating. */
export interface StartingJobState {
  title: string;
  location: JobLocation;
  firstMessage: string;
}

/** The job being created, whose placeholder the new-task screen shows. */
export const startingJob = createStore<StartingJobState | undefined>(undefined);

/** The identity of the new-task composer: raising it mounts a fresh one, with the same request. */
export const composerGeneration = createStore(0);

/** A checked document path that the next new-task composer starts with. */
export const initialDocument = createStore<string | undefined>(undefined);

/** Whether the settings cover the new-task screen. */
export const settingsOpen = createStore(false);

/** The section at which the settings open. */
export const settingsInitialSection = createStore<SettingsSectionId>("mcp-servers");

/** Rises with each request for the settings, so that open settings go to the section again. */
export const settingsRequestId = createStore(0);
