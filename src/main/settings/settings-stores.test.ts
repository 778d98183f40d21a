/*
 * Checks the stores that keep privacy, sandbox and cloud server settings as JSON files in a data
 * folder. Each test prepares the folder with `folderWith`, creates a store on it, and compares the
 * store's answers with the file's exact text. Creating a second store on the same folder stands
 * for a restart or for another copy of the app. The privacy and sandbox stores meet an unsound
 * file by switching everything off and writing one message to standard error, whereas the
 * developer settings throw.
 */
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { createDeveloperSettings } from "./developer-settings.ts";
import { createPrivacyPreferences } from "./privacy-preferences.ts";
import { createSandboxPreferences, sandboxPreferencesEnv } from "./sandbox-preferences.ts";

/** A data folder that holds one file, and what is written to the standard error stream. */
function folderWith(name: string, text?: string) {
  const folder = temporaryFolder();
  const file = join(folder, name);
  if (text !== undefined) writeFileSync(file, text);
  const errors: string[] = [];
  // The spy has to be in place before a store is created, because the stores read their file, and
  // complain about it, during creation.
  const spy = vi.spyOn(process.stderr, "write").mockImplementation((line) => {
    errors.push(String(line));
    return true;
  });
  onTestFinished(() => spy.mockRestore());
  return { folder, file, errors };
}

describe("privacy", () => {
  test("is open by default, and written only by a choice", () => {
    const { folder, file } = folderWith("privacy.json");
    const store = createPrivacyPreferences(folder);
    expect(store.current()).toEqual({
      shareChats: true,
      sendErrorReports: true,
      noticeSeen: false,
    });
    // Loading the defaults must not save them.
    expect(existsSync(file)).toBe(false);

    // The change names one switch; the other comes from the saved values, here the defaults.
    expect(store.update({ sendErrorReports: false }).shareChats).toBe(true);
    // Overwrites a field of the returned object. The store hands out copies, so neither its own
    // state nor the file may follow, and `shareChats` is still true below.
    store.acknowledgeNotice().shareChats = false;
    const text = '{"shareChats":true,"sendErrorReports":false,"noticeSeen":true}\n';
    expect(readFileSync(file, "utf8")).toBe(text);
    // The mode also holds the file type, so the mask keeps the permission bits alone: read and
    // write for the owner, nothing for others.
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(readdirSync(folder)).toEqual(["privacy.json"]);
    expect(createPrivacyPreferences(folder).current()).toEqual(JSON.parse(text));
    expect(store.current()).toEqual(JSON.parse(text));
  });

  test("takes over the one switch of earlier versions at once", () => {
    const { folder, file } = folderWith(
      "privacy.json",
      '{"collectDiagnostics": false, "noticeSeen": true}',
    );
    // The old switch was off, so both new ones are off. The file is rewritten during creation,
    // without waiting for a change.
    const text = '{"shareChats":false,"sendErrorReports":false,"noticeSeen":true}\n';
    expect(createPrivacyPreferences(folder).current()).toEqual(JSON.parse(text));
    expect(readFileSync(file, "utf8")).toBe(text);
  });

  // The first text is not JSON, the second lacks fields that both the current and the old form
  // need, and the third is valid JSON but no object. None of them may be taken for a missing file,
  // which would turn sharing on.
  test.each(["{shareChats", '{"shareChats": true}', "null"])("is closed by the file %s", (text) => {
    const { folder, file, errors } = folderWith("privacy.json", text);
    const store = createPrivacyPreferences(folder);
    expect(store.current()).toEqual({
      shareChats: false,
      sendErrorReports: false,
      noticeSeen: false,
    });
    expect(errors).toEqual([
      expect.stringMatching(
        /^privacy preferences unreadable at .*; chat sharing and error reports are both off: .+\n$/,
      ),
    ]);
    // The damaged file is left as it was; only a later change replaces it.
    expect(readFileSync(file, "utf8")).toBe(text);
  });

  test("keeps what a second copy of the app has refused", () => {
    const { folder } = folderWith("privacy.json");
    // Both stores load before any file exists, so each starts with the defaults in memory.
    const [first, second] = [createPrivacyPreferences(folder), createPrivacyPreferences(folder)];
    first.update({ shareChats: false });
    // The second store still remembers `shareChats` as true. It reads the file again before it
    // writes, so the refusal survives and only `noticeSeen` changes.
    second.acknowledgeNotice();
    first.update({ sendErrorReports: false });
    const refused = { shareChats: false, sendErrorReports: false, noticeSeen: true };
    // An empty change takes all three values from the file, which brings the second store up to
    // date with the first one's last refusal.
    expect(second.update({})).toEqual(refused);
    expect([first.current(), second.current()]).toEqual([refused, refused]);
  });

  test("keeps its values when the file can't be written", () => {
    const { folder } = folderWith("privacy.json");
    const store = createPrivacyPreferences(folder);
    rmSync(folder, { recursive: true });
    // The store replaces its values in memory only after the write has succeeded, so a failed
    // write leaves the old ones in force.
    expect(() => store.update({ shareChats: false })).toThrow("ENOENT");
    expect(store.current().shareChats).toBe(true);
  });
});

test("the sandbox opens the certificate service only by a sound file", () => {
  // The schema is strict: the extra key spoils the whole file, and the `true` beside it does not
  // count.
  const { folder, file, errors } = folderWith(
    "sandbox.json",
    '{"certificateService": true, "extra": 1}',
  );
  const store = createSandboxPreferences(folder);
  expect(sandboxPreferencesEnv(store)).toEqual({
    VELTRANE_SANDBOX_CERTIFICATE_SERVICE: "0",
    VELTRANE_ALSO_DENY_WRITE: file,
  });
  expect(errors).toEqual([
    expect.stringMatching(/^sandbox preferences unreadable at [^\n]* stays closed: [^\n]+\n$/),
  ]);

  // A change through the store replaces the unsound file, after which a new store reads it without
  // trouble.
  store.update({ certificateService: true });
  expect(sandboxPreferencesEnv(store).VELTRANE_SANDBOX_CERTIFICATE_SERVICE).toBe("1");
  expect(readFileSync(file, "utf8")).toBe('{"certificateService":true}\n');
  expect(createSandboxPreferences(folder).current()).toEqual({ certificateService: true });
});

describe("the cloud server", () => {
  const OWN = "https://api.tavri.example";
  const OTHER = "http://127.0.0.1:8080";
  // Both addresses are equal because `save` refuses a pair that differs, as the last test shows.
  const both = (url: string) => ({ tavriApiBaseUrl: url, authServerUrl: url });

  test("has credentials of its own, and follows a change at once", () => {
    const { folder, file } = folderWith("developer-settings.json");
    const env: Record<string, string | undefined> = {};
    const store = createDeveloperSettings(folder, env, "/home/a/credentials.json");
    expect(store.credentialsPath).toBe("/home/a/credentials.json");

    // Spaces and the final slash are dropped before the address is used or saved.
    const status = store.save(both(` ${OTHER}/ `));
    expect(status).toEqual({ active: both(OTHER), saved: both(OTHER), restartRequired: false });
    // Another server gets a credentials file with 16 hex digits in its name, so its sign-in does
    // not mix with the one in the plain file.
    expect(store.credentialsPath).toMatch(/^\/home\/a\/credentials-[0-9a-f]{16}\.json$/);
    expect(env).toEqual({
      TAVRI_API_BASE_URL: OTHER,
      AUTH_SERVER_URL: OTHER,
      VELTRANE_TAVRI_CREDENTIALS_PATH: store.credentialsPath,
    });
    expect(readFileSync(file, "utf8")).toBe(`${JSON.stringify(both(OTHER))}\n`);

    // The environment is empty here, so the address comes from the file, and the same address must
    // lead to the same credentials file after a restart.
    const restarted = createDeveloperSettings(folder, {}, "/home/a/credentials.json");
    expect(restarted.credentialsPath).toBe(store.credentialsPath);
    store.save(both(OWN));
    expect(store.credentialsPath).toBe("/home/a/credentials.json");
  });

  test("is that of the environment while none is saved, for the sign-in too", () => {
    const { folder } = folderWith("developer-settings.json");
    // The two variables disagree. The API address wins, and the store writes it over the sign-in
    // address in the object it was given.
    const env = { TAVRI_API_BASE_URL: OTHER, AUTH_SERVER_URL: OWN };
    expect(createDeveloperSettings(folder, env, "/c.json").current().active).toEqual(both(OTHER));
    expect(env.AUTH_SERVER_URL).toBe(OTHER);
  });

  test("is never taken from settings that are not sound", () => {
    const { folder, file } = folderWith(
      "developer-settings.json",
      `{"tavriApiBaseUrl": "${OWN}/x"}`,
    );
    const create = (env = {}) => createDeveloperSettings(folder, env, "/c.json");
    expect(create).toThrow(`${file} is not valid: tavriApiBaseUrl: Use an HTTP or HTTPS`);
    writeFileSync(file, "null");
    expect(create).toThrow(file);
    // The file goes first, since its own error would otherwise hide the one about the environment.
    rmSync(file);
    expect(() => create({ TAVRI_API_BASE_URL: `${OWN}/x` })).toThrow("tavriApiBaseUrl: Use an");

    const store = create();
    const mixed = { tavriApiBaseUrl: OWN, authServerUrl: OTHER };
    expect(() => store.save(mixed)).toThrow("Sign-in and Tavri must use the same server URL.");
    expect(() => store.save({ ...both(OWN), extra: 1 })).toThrow("extra");
    expect(existsSync(file)).toBe(false);
  });
});
