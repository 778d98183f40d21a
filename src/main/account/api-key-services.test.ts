/*
 * Runs both key services against real files in temporary folders and checks what is on disk, what
 * status is returned and what is logged. The judge's service also gets its environment passed in,
 * so a variable set on the machine can't change the outcome.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileCredentialStore } from "@kyr/harness/llm/credential-store.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, test, vi } from "vitest";
import { ApiKeyService, EmptyApiKeyError } from "./api-key-service.ts";
import { EmptyVudApiKeyError, VudApiKeyService } from "./vud-api-key-service.ts";

describe("the Anthropic key", () => {
  test("is stored trimmed, reported once, and needed to start a task", async () => {
    const authFile = join(temporaryFolder(), "auth.json");
    const service = new ApiKeyService({ authFile });
    const notices: string[] = [];
    const stop = service.onStatusChanged((status) => notices.push(status.source));

    await expect(service.assertAvailable()).rejects.toThrow("No Anthropic API key is available");
    await expect(service.setApiKey(" ")).rejects.toThrow(EmptyApiKeyError);
    // This and the next call both end in "stored", so the listener hears of it once. The spaces
    // must be gone from the file below.
    await service.setApiKey(" sk-1 ");
    expect(await service.setApiKey("sk-1")).toEqual({ source: "stored" });
    await service.assertAvailable();
    const stored = await fileCredentialStore(authFile).read("anthropic");
    expect(stored).toEqual({ type: "api_key", key: "sk-1" });

    await service.unsetApiKey();
    // Unsubscribed before the last key is stored, so `notices` ends with "unset" and has no second
    // "stored".
    stop();
    await service.setApiKey("sk-2");
    expect(notices).toEqual(["stored", "unset"]);
  });
});

describe("the judge's key", () => {
  const newService = (environment = {}) => {
    const credentialFile = join(temporaryFolder(), "secrets", "vud.json");
    return { credentialFile, service: new VudApiKeyService({ credentialFile, environment }) };
  };

  test("is kept in a file for its owner alone", async () => {
    const { service, credentialFile } = newService();
    // The folder exists beforehand with wider rights, so the 0o700 expected below shows that
    // storing a key also narrows a folder it did not create.
    mkdirSync(dirname(credentialFile), { mode: 0o755 });
    await expect(service.setApiKey("\t")).rejects.toThrow(EmptyVudApiKeyError);
    expect(await service.setApiKey(" k ")).toEqual({ source: "stored", storedPresent: true });
    expect(readFileSync(credentialFile, "utf8")).toBe('{\n  "apiKey": "k"\n}\n');
    // Only the key's own file may remain, with no temporary one beside it.
    expect(readdirSync(dirname(credentialFile))).toEqual(["vud.json"]);
    expect(statSync(credentialFile).mode & 0o777).toBe(0o600);
    expect(statSync(dirname(credentialFile)).mode & 0o777).toBe(0o700);
    expect(service.currentStoredKey()).toBe("k");
    expect(await service.unsetApiKey()).toEqual({ source: "unset", storedPresent: false });
    // Removing a key that is already gone succeeds with the same status.
    expect(await service.unsetApiKey()).toEqual({ source: "unset", storedPresent: false });
  });

  test("gives way to one in the environment", async () => {
    const { service } = newService({ ZADUVODO_API_KEY: "outer" });
    expect(await service.setApiKey("k")).toEqual({ source: "environment", storedPresent: true });
    // `currentStoredKey` gives nothing while the environment's key counts, though `readStoredKey`
    // still finds the one in the file.
    expect(service.currentStoredKey()).toBeUndefined();
    expect(service.readStoredKey()).toBe("k");
  });

  test.each([
    ['{"apiKey": "  "}', undefined],
    ["[]", 'did not hold {"apiKey": string}'],
    ['{"apiKey": 1}', 'did not hold {"apiKey": string}'],
    ['{"apiKey": hidden-key}', "is not valid JSON: Unexpected token 'h' in JSON"],
  ])("counts as none when the file holds %s", async (text, logged) => {
    const log = vi.spyOn(console, "error").mockReturnValue();
    const { service, credentialFile } = newService();
    mkdirSync(dirname(credentialFile));
    writeFileSync(credentialFile, text);
    // `storedPresent` tells of the file, not of a usable key, so it stays true for all of these
    // contents.
    expect(await service.getStatus()).toEqual({ source: "unset", storedPresent: true });
    const lines = log.mock.calls.flat().join("\n");
    // Restored before the comparison, so that a mismatch there doesn't leave `console.error`
    // silenced.
    log.mockRestore();
    // The whole log is compared: for `hidden-key`, a message quoting more of the file than the
    // letter "h" would fail.
    if (logged)
      expect(lines).toBe(`vud-api-key-service: the stored Vud key at ${credentialFile} ${logged}`);
    else expect(lines).toBe("");
  });
});
