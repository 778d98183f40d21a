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

const DEFAULTS: PrivacyPreferences = {
  shareChats: true,
  sendErrorReports: true,
  noticeSeen: false,
};

/** The form of earlier versions, with one switch for both. */
const oneSwitchSchema = z.object({ collectDiagnostics: z.boolean(), noticeSeen: z.boolean() });

export function createPrivacyPreferences(userDataDir: string): PrivacyPreferencesStore {
  const file = join(userDataDir, "privacy.json");
  const loaded = load(file, DEFAULTS);
  let preferences = loaded.preferences;

  const store = ({ shareChats, sendErrorReports, noticeSeen }: PrivacyPreferences) => {
    const next = { shareChats, sendErrorReports, noticeSeen };
    replacePrivateFile(file, `${JSON.stringify(next)}\n`, process.pid);
    preferences = next;
    return { ...next };
  };
  if (loaded.isOldForm) store(preferences);
  /** A second copy of the app may have saved a refusal meanwhile, which a change must not undo. */
  const latest = () => load(file, preferences).preferences;

  return {
    file,
    current: () => ({ ...preferences }),
    update({ shareChats, sendErrorReports }) {
      const saved = latest();
      return store({
        shareChats: shareChats ?? saved.shareChats,
        sendErrorReports: sendErrorReports ?? saved.sendErrorReports,
        noticeSeen: saved.noticeSeen,
      });
    },
    acknowledgeNotice: () => store({ ...latest(), noticeSeen: true }),
  };
}

/** A damaged file counts as no consent, so everything is off. */
function load(
  file: string,
  whenMissing: PrivacyPreferences,
): { preferences: PrivacyPreferences; isOldForm: boolean } {
  try {
    const value = readSecretJson(file);
    return value === undefined ? { preferences: whenMissing, isOldForm: false } : parse(value);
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
