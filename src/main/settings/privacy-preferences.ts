import { join } from "node:path";
import { describeError, describeMismatch } from "@kyr/agent-protocol/errors.ts";
import type { PrivacyPreferences } from "@kyr/desktop-protocol/results.ts";
import { privacyFileSchema } from "@kyr/harness/observability/privacy-file.ts";
import { readSecretJson, replacePrivateFile } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";

/** What the person lets the app send: traces of chats, and crash reports. */
export interface PrivacyPreferencesStore {
  /** Harness processes read it too. */
  readonly file: string;
  current(): PrivacyPreferences;
  /** Changes the switches that are given. */
  update(
    change: Partial<Pick<PrivacyPreferences, "shareChats" | "sendErrorReports">>,
  ): PrivacyPreferences;
  /** The person has seen the notice about the switches. */
  acknowledgeNotice(): PrivacyPreferences;
}

/** The form of earlier versions, with one switch for both. */
const oneSwitchSchema = z.object({ collectDiagnostics: z.boolean(), noticeSeen: z.boolean() });

export function createPrivacyPreferences(userDataDir: string): PrivacyPreferencesStore {
  const file = join(userDataDir, "privacy.json");
  const loaded = load(file);
  let preferences = loaded.preferences;

  const store = ({ shareChats, sendErrorReports, noticeSeen }: PrivacyPreferences) => {
    const next = { shareChats, sendErrorReports, noticeSeen };
    replacePrivateFile(file, `${JSON.stringify(next)}\n`, process.pid);
    preferences = next;
    return { ...next };
  };
  if (loaded.isOldForm) store(preferences);

  return {
    file,
    current: () => ({ ...preferences }),
    update: ({ shareChats, sendErrorReports }) =>
      store({
        shareChats: shareChats ?? preferences.shareChats,
        sendErrorReports: sendErrorReports ?? preferences.sendErrorReports,
        noticeSeen: preferences.noticeSeen,
      }),
    acknowledgeNotice: () => store({ ...preferences, noticeSeen: true }),
  };
}

/** A damaged file counts as no consent, so everything is off. */
function load(file: string): { preferences: PrivacyPreferences; isOldForm: boolean } {
  try {
    const value = readSecretJson(file);
    if (value === undefined) {
      const defaults = { shareChats: true, sendErrorReports: true, noticeSeen: false };
      return { preferences: defaults, isOldForm: false };
    }
    return parse(value);
  } catch (error) {
    process.stderr.write(
      `privacy preferences unreadable at ${file}; chat sharing and error reports are both off: ${describeError(error)}\n`,
    );
    const off = { shareChats: false, sendErrorReports: false, noticeSeen: false };
    return { preferences: off, isOldForm: false };
  }
}

function parse(value: unknown): { preferences: PrivacyPreferences; isOldForm: boolean } {
  const current = privacyFileSchema.safeParse(value);
  if (current.success) return { preferences: current.data, isOldForm: false };
  const old = oneSwitchSchema.safeParse(value);
  if (!old.success) {
    throw new Error(`invalid privacy preferences: ${describeMismatch(current.error)}`);
  }
  const { collectDiagnostics: isOn, noticeSeen } = old.data;
  return {
    preferences: { shareChats: isOn, sendErrorReports: isOn, noticeSeen },
    isOldForm: true,
  };
}
