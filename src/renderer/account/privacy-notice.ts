import type { PrivacyPreferences } from "@kyr/desktop-protocol/results.ts";
import { openSettings } from "../jobs/navigation.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { createStore, derive } from "../shared/store.ts";
import { isAdmitted } from "./sign-in.ts";

/** The privacy preferences as they were at start-up; null until they have been read. */
export const privacy = createStore<PrivacyPreferences | null>(null);

/** Whether the person has yet to be told that something is shared. */
export const showsPrivacyNotice = derive(
  [privacy, isAdmitted],
  (preferences, admitted) =>
    admitted &&
    preferences !== null &&
    !preferences.noticeSeen &&
    (preferences.shareChats || preferences.sendErrorReports),
);

/** Hides the notice for good, once the main process has stored that it was seen. */
export function dismissPrivacyNotice(): void {
  desktop().acknowledgePrivacyNotice().then(privacy.set, reportAs("acknowledgePrivacyNotice"));
}

/** Follows the notice to the privacy settings. */
export function openPrivacySettings(): void {
  openSettings("privacy");
  dismissPrivacyNotice();
}
