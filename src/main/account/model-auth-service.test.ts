/*
 * Drives the model service through connecting the AI gateway, Ollama and the ChatGPT sign-in, with
 * local servers in place of the remote ones. Each service gets its own temporary harness home, so
 * saved files are not shared, but the gateway session is global to the process and is reset after
 * each test. Many tests depend on when an adoption or login begins, and so wait for a recorded
 * request or attempt before the next step.
 */
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { CodexLoginEvent, TavriAuthStatus } from "@kyr/desktop-protocol/records.ts";
import { readSavedAiGateway, setAiGatewaySession } from "@kyr/harness/llm/ai-gateway.ts";
import { fileCredentialStore } from "@kyr/harness/llm/credential-store.ts";
import { startServer } from "@kyr/harness/llm/testing/http-server.ts";
import { writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { startLocalServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import {
  assertLoginPortFree,
  type ModelAuthOptions,
  ModelAuthService,
  routeSignInThroughAiGateway,
} from "./model-auth-service.ts";

beforeEach(() => {
  // Failed adoptions are logged by design and would clutter the test output.
  vi.spyOn(console, "error").mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  // The session lives outside the service, so the next test would otherwise inherit this one's
  // server and token.
  setAiGatewaySession(undefined);
});

function newService(options: Partial<ModelAuthOptions> = {}) {
  const service = new ModelAuthService({
    openBrowser: () => {},
    emit: () => {},
    environment: { VELTRANE_HARNESS_HOME: temporaryFolder() },
    ...options,
  });
  // The gateway's file lies beside the credentials, which lets a test plant or look for one
  // without asking the service.
  const authFile = service.authFile();
  return { service, authFile, gatewayFile: join(dirname(authFile), "ai-gateway.json") };
}

/**
 * The answer to whatever the gateway is asked. Only the entry under `data` becomes a chat model:
 * the tests find one option, "veltrane-m".
 */
const MODEL_LIST = {
  data: [
    {
      id: "veltrane-m",
      veltrane: {
        reasoning_efforts: null,
        input_modalities: null,
        max_output_tokens: 1000,
        context_window: 8000,
        usd_per_million_tokens: { input: "1", cached_input: "1", output: "1" },
      },
    },
  ],
  models: [{ name: "veltrane-systemone" }],
};

/** The cloud account, signed in and out at will, with the gateway of one server. */
function signInAt(endpoint: string) {
  // Does nothing until `onStatusChanged` puts the listener here, so `publish` has an effect only
  // after `routeSignInThroughAiGateway` has run.
  let emit: (status: TavriAuthStatus) => void = () => {};
  return {
    aiGatewaySession: () => ({ endpoint, token: () => "token" }),
    onStatusChanged(listener: typeof emit) {
      emit = listener;
      return () => {};
    },
    publish: (signedIn: boolean) => emit({ signedIn, required: true }),
  };
}

describe("the AI gateway", () => {
  test("is connected at each sign-in, and everything waits for it", async () => {
    const { url, requests } = await startServer(() => ({ json: MODEL_LIST }));
    const { service, authFile } = newService();
    await expect(service.assertAvailable()).rejects.toThrow("No model is available — sign in");
    const models: (string | null)[] = [];
    service.onStatusChanged((status) => models.push(status.model));

    // The slash at the end is there on purpose: the endpoint saved below must have lost it.
    const account = signInAt(`${url}/`);
    routeSignInThroughAiGateway(account, service);
    account.publish(false);
    expect(requests).toEqual([]);
    account.publish(true);
    // Neither this nor the direct call makes a second request. The account was already signed in,
    // and `adoptAiGateway` joins the running attempt because its endpoint is the same string,
    // slash included.
    account.publish(true);
    void service.adoptAiGateway(`${url}/`);
    // Needs no polling, because `getStatus` waits for the adoption to end.
    expect((await service.getStatus()).model).toBe("veltrane-m");
    await service.assertAvailable();
    expect(requests).toMatchObject([{ authorization: "Bearer token" }]);
    expect(models).toEqual(["veltrane-m"]);
    expect(await service.listModelOptions()).toHaveLength(1);
    expect(readSavedAiGateway(authFile)).toMatchObject({ enabled: true, endpoint: url });

    // Signing out makes the next sign-in count as a new one, which brings the requests from one to
    // two.
    account.publish(false);
    account.publish(true);
    await service.getStatus();
    expect(requests).toHaveLength(2);
  });

  test("of a server that is signed in to while another one hangs is connected afterwards", async () => {
    const hanging = await startServer(() => undefined);
    const { url } = await startServer(() => ({ json: MODEL_LIST }));
    const { service } = newService({ adoptionTimeoutMs: 60_000 });
    // Set before the sign-ins, so that the adoption's 60 seconds run on the fake clock. Only
    // `setTimeout` is replaced.
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    // An adoption starts its work in a promise callback, so this loop finishes both sign-ins
    // before the first connection begins, and the second has to queue behind it.
    for (const endpoint of [hanging.url, url]) {
      const account = signInAt(endpoint);
      routeSignInThroughAiGateway(account, service);
      account.publish(true);
    }
    // Only the first one has begun, and runs out of time.
    await vi.advanceTimersByTimeAsync(60_000);
    vi.useRealTimers();
    // Waits for the second adoption. The end of the first must not clear it, and its success wipes
    // out the failure that the first one left.
    expect((await service.getStatus()).model).toBe("veltrane-m");
    await service.assertAvailable();
  });

  const saved = { enabled: true, endpoint: "https://old.example", systemOneModels: [] };
  const ownKey = { ...saved, chatModels: [], apiKey: "own" };
  // What a failed connection leaves of an older file: nothing without a key, the whole entry with
  // the person's own key and no chat models, and a disabled entry that still holds the key when
  // chat models are listed too.
  test.each([
    ["without a key", { ...saved, chatModels: [] }, undefined],
    ["with the person's own key", ownKey, { enabled: true, apiKey: "own" }],
    [
      "of an earlier version, with a key",
      { ...ownKey, chatModels: ["a"] },
      { enabled: false, apiKey: "own" },
    ],
  ])("saved for another server %s: %j is left while the new one fails", async (_, file, left) => {
    let status = 500;
    const wasKept: boolean[] = [];
    const { url } = await startServer(() => {
      // Looks at the moment of the request: the old file must survive until the new server has
      // answered. `gatewayFile` is declared further down, which works because no request comes
      // before the service exists.
      wasKept.push(existsSync(gatewayFile));
      return { status, json: MODEL_LIST };
    });
    const { service, authFile, gatewayFile } = newService();
    writeSecretJson(gatewayFile, file);
    setAiGatewaySession({ endpoint: url, token: () => "token" });

    await service.adoptAiGateway(url);
    expect(wasKept).toEqual([true]);
    // An undefined `left` passes through `&&` and so demands that no saved gateway is found.
    expect(readSavedAiGateway(authFile)).toEqual(left && expect.objectContaining(left));
    // Must not throw with whatever the failure left behind; the result itself doesn't matter.
    await service.getStatus();
    // The handler reads this variable at each request, so the same server now succeeds, and the
    // person's own key gives way to the sign-in.
    status = 200;
    await service.adoptAiGateway(url);
    expect(readSavedAiGateway(authFile)).toMatchObject({
      endpoint: url,
      chatModels: ["veltrane-m"],
    });
    expect(await service.getAiGatewayStatus()).toMatchObject({ enabled: true, keySaved: false });
  });

  test("that does not answer is tried once more before a task is refused", async () => {
    const { url, requests } = await startServer(() => undefined);
    const { service } = newService({ adoptionTimeoutMs: 50 });
    setAiGatewaySession({ endpoint: url, token: () => "token" });
    // Resolves although it fails after 50 ms. The failure is only remembered, and
    // `assertAvailable` finds it, tries again and then reports 50 / 1000 = 0.05 seconds.
    await service.adoptAiGateway(url);
    await expect(service.assertAvailable()).rejects.toThrow(
      "No model is available — the Veltrane AI Gateway could not be connected: no answer within 0.05 seconds",
    );
    // Each had only 50 ms, which may not have been enough to arrive.
    await eventually(() => expect(requests).toHaveLength(2));
  });

  test("can't be set by hand", async () => {
    const { service } = newService();
    await expect(service.connectAiGateway("https://a.example", "k")).rejects.toThrow("Sign out to");
    await expect(service.disableAiGateway()).rejects.toThrow("follows your Tavri sign-in");
  });
});

test("Ollama is connected and disconnected, and its models run at once", async () => {
  // The tag list names one model, and any other request is answered with capabilities that include
  // tools.
  const { url } = await startServer(({ line }) => ({
    json: line === "GET /api/tags" ? { models: [{ name: "m" }] } : { capabilities: ["tools"] },
  }));
  const { service } = newService();
  const none = { endpoint: "http://localhost:11434", configured: false, modelCount: 0 };
  // Disconnecting is harmless with nothing connected, and the status then falls back to the
  // default endpoint.
  expect(await service.disconnectOllama()).toEqual(none);
  expect(await service.connectOllama(url)).toEqual({
    endpoint: url,
    configured: true,
    modelCount: 1,
  });
  expect((await service.getStatus()).model).toBe("m");
  expect(await service.disconnectOllama()).toEqual(none);
});

describe("the ChatGPT sign-in", () => {
  test("returns from the browser to a stored sign-in, with the real library", async () => {
    // Another run of the tests on this machine may hold the port for a moment.
    await eventually(() => assertLoginPortFree());
    // Kept before the spy replaces it, because the pretended browser below must reach the real
    // callback listener.
    const realFetch = globalThis.fetch;
    const claims = { "https://api.openai.com/auth": { chatgpt_account_id: "account" } };
    // Shaped like a signed token, but only the middle part has content: the account id, as base64
    // of JSON.
    const tokens = {
      access_token: `h.${btoa(JSON.stringify(claims))}.s`,
      refresh_token: "refresh",
      expires_in: 3600,
    };
    // Builds a new response for each call, since a body can be read only once.
    vi.spyOn(globalThis, "fetch").mockImplementation(async () => Response.json(tokens));
    const events: CodexLoginEvent["kind"][] = [];
    const { service, authFile } = newService({
      emit: (event) => events.push(event.kind),
      // Plays the browser: takes the return address and `state` from the sign-in page's address
      // and calls back at once with a code. The numeric address avoids `localhost` resolving to
      // IPv6.
      openBrowser: async (url) => {
        const { searchParams } = new URL(url);
        const callback = searchParams.get("redirect_uri")?.replace("localhost", "127.0.0.1");
        await realFetch(`${callback}?code=c&state=${searchParams.get("state")}`);
      },
    });
    const status = await service.startCodexLogin();
    expect(status.model).toBe("gpt-6-sol");
    // Sorted, so that either event may come first.
    expect(events.toSorted()).toEqual(["auth-url", "manual-code"]);
    expect(await fileCredentialStore(authFile).read("openai-codex")).toMatchObject({
      type: "oauth",
      refresh: "refresh",
    });
    expect((await service.signOutCodex()).model).toBeNull();
  });

  test("takes a pasted code, and can be cancelled", async () => {
    const answers: string[] = [];
    const { service } = newService({
      // With a login of its own the service skips the port check, so these tests don't compete for
      // the fixed port.
      login: async ({ interaction }) => {
        answers.push(await interaction.prompt({ type: "select", message: "How?", options: [] }));
        answers.push(await interaction.prompt({ type: "manual_code", message: "Code?" }));
      },
    });
    const first = service.startCodexLogin();
    // Once "browser" is recorded, the wait for the code has begun too, as the login asks for it in
    // the same turn. A code submitted earlier would be dropped.
    await eventually(() => expect(answers).toEqual(["browser"]));
    await service.submitCodexLoginCode("1234");
    await first;
    expect(answers).toEqual(["browser", "1234"]);

    const second = service.startCodexLogin();
    // The third answer is the second attempt's "browser", so that attempt is now waiting for a
    // code and the cancellation has something to reject.
    await eventually(() => expect(answers).toHaveLength(3));
    void service.cancelCodexLogin();
    await expect(second).rejects.toThrow("startCodexLogin: cancelled");
    await service.cancelCodexLogin();
  });

  test("that the person abandons gives way to a new one, and ends after 5 minutes", async () => {
    const { promise: late, reject: end } = Promise.withResolvers<void>();
    const attempts: AbortSignal[] = [];
    const { service } = newService({
      login: async ({ interaction: { signal, prompt } }) => {
        // `push` returns the new length, so the third attempt gets a promise that ignores its
        // abort signal, while the first two wait for a code.
        if (attempts.push(signal!) === 3) return late;
        await prompt({ type: "manual_code", message: "Code?" });
      },
    });
    const first = service.startCodexLogin();
    await eventually(() => expect(attempts).toHaveLength(1));
    // Cancels the first attempt and calls the login again only after that one has ended.
    const second = service.startCodexLogin();
    await eventually(() => expect(attempts).toHaveLength(2));
    expect(attempts[0]?.aborted).toBe(true);
    await service.submitCodexLoginCode("1234");
    // The very same object: the cancelled attempt's caller is handed the outcome of the one that
    // replaced it.
    expect(await first).toBe(await second);

    // Only from here on, because `eventually` above needs real time to pass.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const third = service.startCodexLogin();
    // Attached before the clock moves, so that the rejection already has a handler when it comes.
    const failure = expect(third).rejects.toThrow("took over 5 minutes");
    await vi.advanceTimersByTimeAsync(5 * 60_000);
    await failure;
    // Running out of time aborts the attempt as well, even though this login takes no notice.
    expect(attempts[2]?.aborted).toBe(true);
    // The login fails long after its caller has been answered. This must not surface as an
    // unhandled rejection, which would fail the test run.
    end(new Error("cancelled"));
  });

  test("refuses what the window can't answer", async () => {
    const { service } = newService({
      login: async ({ interaction }) => {
        // The service answers only the "select" and "manual_code" prompts. Its error travels
        // through the login to the caller.
        await interaction.prompt({ type: "secret", message: "Password?" });
      },
    });
    await expect(service.startCodexLogin()).rejects.toThrow('the sign-in asked for "secret"');
  });

  test("needs its port", async () => {
    const other = await startLocalServer(() => {});
    const { port } = other;
    await expect(assertLoginPortFree(port)).rejects.toThrow(`127.0.0.1:${port} is already in use`);
    await other.close();
    await assertLoginPortFree(port);
    // Asked twice, because the check listens on the port itself and must have let go of it before
    // it resolves.
    await assertLoginPortFree(port);
  });
});
