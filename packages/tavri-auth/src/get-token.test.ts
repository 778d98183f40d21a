/*
 * Checks getToken against local services and a real credentials file. Most tests call start, which
 * stores expired credentials so that the next getToken has to refresh them or ask for a new
 * sign-in. They then compare the token, the file on disk and the number of refresh requests.
 * Faults planned on the token endpoint imitate a slow or failing server. The lock tests write the
 * lock file by hand to play another process.
 */
import { execFile } from "node:child_process";
import {
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname } from "node:path";
import { promisify } from "node:util";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { signInAt } from "@kyr/local-services/testing/visitor.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import {
  type CachedCredentials,
  expireCachedAccessToken,
  isTokenExpired,
  peekCachedCredentials,
  writeCachedCredentials,
} from "./credentials.ts";
import { getToken, HeadlessAuthError } from "./get-token.ts";
import { configFor, storeExpired } from "./testing/sign-in.ts";

const REFRESH = "POST /oauth/token";
/**
 * The mask drops the file type bits: 0o100600 becomes "600".
 */
const modeOf = (path: string) => (statSync(path).mode & 0o777).toString(8);

/**
 * The changes reach the stored credentials, so a test can spoil one field.
 */
async function start(changes: Partial<CachedCredentials> = {}) {
  const services = await startTestServices();
  const config = configFor(services.origin);
  const stored = await storeExpired(config, changes);
  const before = services.requestCount(REFRESH);
  // Requests made while the credentials were being stored are subtracted, so a test counts from
  // zero.
  const refreshes = () => services.requestCount(REFRESH) - before;
  // Reads the file anew at each call, so it shows the state at that moment.
  const onDisk = () => peekCachedCredentials(config.credentialsPath, config.logger);
  return {
    services,
    config,
    stored,
    refreshes,
    onDisk,
    lock: `${config.credentialsPath}.rotating`,
  };
}

test("a sign-in is stored for its owner alone, and used from then on", async () => {
  const { origin } = await startTestServices();
  const config = configFor(origin, false);
  const token = await getToken(config, signInAt);
  const folder = dirname(config.credentialsPath);
  expect([modeOf(folder), modeOf(config.credentialsPath)]).toEqual(["700", "600"]);
  // Neither a temporary file nor a lock may stay behind.
  expect(readdirSync(folder)).toEqual(["credentials.json"]);
  expect(readFileSync(config.credentialsPath, "utf8")).toMatch(/^\{\n {2}"accessToken": /);

  // An opener that fails proves that the stored token was used without a sign-in. With
  // reauthorize, the same opener is reached although the stored token still works.
  const noBrowser = () => Promise.reject(new Error("opened a browser"));
  expect(await getToken(config, noBrowser)).toBe(token);
  expect(await getToken({ ...config, headless: true })).toBe(token);
  await expect(getToken({ ...config, reauthorize: true }, noBrowser)).rejects.toThrow("opened");
  expect(config.logger.lines.join("\n")).not.toContain(token);
});

test("a token counts as expired a minute early, and without a time at once", () => {
  const expired = (expiresAt?: number) => isTokenExpired({ accessToken: "a", expiresAt });
  const now = Date.now();
  // The margin is 60,000 ms. A token with 59,000 ms left is already past its limit by a second,
  // and one with 61,000 ms left has a second to go.
  expect([undefined, 0, now + 59_000, now + 61_000].map(expired)).toEqual([
    true,
    true,
    true,
    false,
  ]);
});

test("requests at the same time share one refresh", async () => {
  const { config, stored, refreshes, onDisk } = await start();
  const [first, second] = await Promise.all([getToken(config), getToken(config)]);
  expect(first).toBe(second);
  expect(refreshes()).toBe(1);
  expect(onDisk()).toMatchObject({ accessToken: first, scopes: stored.scopes });
  // The refresh token works once, so the new one must replace it on disk.
  expect(onDisk()?.refreshToken).not.toBe(stored.refreshToken);

  // Only the expiry is reset. The access token stays in the file, yet the next call must fetch
  // another.
  await expireCachedAccessToken(config);
  expect(onDisk()).toMatchObject({ accessToken: first, expiresAt: 0 });
  expect(await getToken(config)).not.toBe(first);
});

test("two processes refresh one token with one request", async () => {
  const { config, refreshes, services } = await start();
  // Holds the first refresh open, so that the other process has time to come upon it.
  services.faults.plan(REFRESH, { kind: "delay", ms: 300 });
  // The script is passed as text and has no file of its own to resolve relative imports from, so
  // it gets absolute URLs.
  const url = (file: string) => JSON.stringify(new URL(file, import.meta.url).href);
  // A logger can't travel as JSON. Setting it to undefined drops the key, and the script puts in a
  // logger of its own.
  const script = `
    const { getToken } = await import(${url("./get-token.ts")});
    const { quietLogger } = await import(${url("./logging.ts")});
    const config = ${JSON.stringify({ ...config, logger: undefined })};
    console.log(await getToken({ ...config, logger: quietLogger }));`;
  const run = () =>
    promisify(execFile)(process.execPath, ["--input-type=module", "--eval", script]);
  const [first, second] = await Promise.all([run(), run()]);
  // Three parts joined by dots and one line end: the script may print nothing else, or the outputs
  // couldn't be compared.
  expect(first.stdout).toMatch(/^[\w-]+\.[\w-]+\.[\w-]+\n$/);
  expect(second.stdout).toBe(first.stdout);
  expect(refreshes()).toBe(1);
});

// Each row spoils one thing that a refresh depends on. The row about scopes also moves the expiry
// 10,000,000 ms ahead, so the missing scope alone calls for the new sign-in.
test.each<[string, Partial<CachedCredentials>]>([
  ["without a refresh token", { refreshToken: undefined }],
  ["of another app", { clientId: "other" }],
  ["of an older form", { clientId: undefined, scopes: undefined }],
  ["without a scope that is now asked for", { scopes: ["email"], expiresAt: Date.now() + 1e7 }],
  ["with a refresh token that was used already", { refreshToken: "gone.gone" }],
])("credentials %s need a new sign-in, and stay until then", async (_, changes) => {
  const { config, stored, onDisk } = await start(changes);
  await expect(getToken(config)).rejects.toThrow(HeadlessAuthError);
  // The round trip through JSON drops keys that are undefined, as writing the file does.
  expect(onDisk()).toEqual(JSON.parse(JSON.stringify(stored)));
  const interactive = { ...config, headless: false };
  expect(await getToken(interactive, signInAt)).toBe(onDisk()?.accessToken);
});

// An error status with a body that isn't JSON is reported by its number for 503, but as malformed
// for 400. A status of 200 must still carry the expected fields.
test.each([
  [{ status: 400, body: { error: "invalid_request" } }, "Token refresh failed (400)"],
  [{ status: 503, body: "<html>" }, "Token refresh failed (503)"],
  [{ status: 400, body: "<html>" }, "Token refresh response malformed"],
  [{ status: 200, body: "<html>" }, "Token refresh response malformed"],
  [{ status: 200, body: { token: "secret" } }, "Token refresh response malformed"],
])("a refresh answered with %j fails and loses nothing", async (reply, message) => {
  const { services, config, stored, onDisk, lock } = await start();
  // plan returns a function that withdraws the fault.
  const takeBack = services.faults.plan(REFRESH, { kind: "refuse", ...reply });
  await expect(getToken(config)).rejects.toThrow(message);
  expect(onDisk()).toEqual(stored);
  // A lock left after a failure would hold up the next refresh.
  expect(existsSync(lock)).toBe(false);
  expect(config.logger.lines.join("\n")).toContain(message);
  expect(config.logger.lines.join("\n")).not.toMatch(/secret/);
  takeBack();
  // The stored refresh token was not spent by the failed attempt, so the same file serves for a
  // second one.
  expect(await getToken(config)).toBe(onDisk()?.accessToken);
});

test.each<Parameters<Awaited<ReturnType<typeof start>>["services"]["faults"]["plan"]>[1]>([
  { kind: "refuse", status: 400, body: { error: "invalid_client" } },
  { kind: "refuse", status: 404, body: "" },
  { kind: "refuse", status: 500, body: "" },
  { kind: "drop", afterBytes: 0 },
])("a refresh that fails with %j does not keep the person from signing in", async (fault) => {
  const { services, config, onDisk } = await start();
  // The fault applies to one request only. The sign-in that follows exchanges its code at the same
  // endpoint and must get through.
  services.faults.plan(REFRESH, fault, 1);
  const token = await getToken({ ...config, headless: false }, signInAt);
  expect(onDisk()?.accessToken).toBe(token);
});

test("a server that can't be reached is named, with the reason", async () => {
  const { services, config, stored, onDisk } = await start();
  // The connection ends before a single byte of the reply, so there is no status to report.
  services.faults.plan(REFRESH, { kind: "drop", afterBytes: 0 });
  await expect(getToken(config)).rejects.toThrow(
    `${services.origin} could not be reached: other side closed`,
  );
  expect(onDisk()).toEqual(stored);
});

test("a reply without a new refresh token and a lifetime keeps the old one for an hour", async () => {
  const { services, config, stored, onDisk } = await start();
  // The reply names neither a refresh token nor a lifetime. An hour is 3,600,000 ms, and the check
  // below allows ten seconds for the test itself.
  const body = { access_token: "next" };
  services.faults.plan(REFRESH, { kind: "refuse", status: 200, body });
  expect(await getToken(config)).toBe("next");
  expect(onDisk()?.refreshToken).toBe(stored.refreshToken);
  expect(onDisk()?.expiresAt).toBeGreaterThan(Date.now() + 3_590_000);
});

test("a sign-out during a refresh stays a sign-out", async () => {
  const { services, config, refreshes } = await start();
  services.faults.plan(REFRESH, { kind: "delay", ms: 200 });
  const token = getToken(config);
  token.catch(() => {});
  // The file may go only once the refresh is under way. The late reply must then not bring it
  // back.
  await eventually(() => expect(refreshes()).toBe(1));
  rmSync(config.credentialsPath);
  await expect(token).rejects.toThrow(HeadlessAuthError);
  expect(readdirSync(dirname(config.credentialsPath))).toEqual([]);
});

describe("while another process holds the lock", () => {
  // The form of a lock file: the process that holds it and when it took it.
  const heldSince = (startedAt: number) => JSON.stringify({ pid: 1, startedAt });

  test("its fresh token is taken", async () => {
    const { config, stored, refreshes, lock } = await start();
    writeFileSync(lock, heldSince(Date.now()));
    const token = getToken(config);
    // The token is written before the lock goes, as a real holder would do it. In the other order
    // the waiting call could find the old credentials and refresh them itself.
    setTimeout(() => {
      const fresh = { ...stored, accessToken: "theirs", expiresAt: Date.now() + 3_600_000 };
      writeCachedCredentials(config.credentialsPath, fresh);
      rmSync(lock);
    }, 100);
    expect(await token).toBe("theirs");
    expect(refreshes()).toBe(0);
  });

  test.each([
    ["one that it left behind", heldSince(Date.now() - 40_000)],
    ["an empty one, which a power failure left behind,", ""],
  ])("%s is taken over", async (_, text) => {
    const { config, refreshes, lock } = await start();
    writeFileSync(lock, text);
    // An empty lock has no startedAt, so its modification time is the only sign of its age. Both
    // locks are dated an hour back.
    const hourAgo = new Date(Date.now() - 3_600_000);
    utimesSync(lock, hourAgo, hourAgo);
    await getToken(config);
    expect(refreshes()).toBe(1);
    expect(readdirSync(dirname(lock))).toEqual(["credentials.json"]);
    expect(config.logger.lines).toContain(
      `Taking over an abandoned credential rotation lock ${JSON.stringify({ path: lock })}`,
    );
  });

  test("one without a date is waited for, and then named in the error", async () => {
    const { config, refreshes, lock } = await start();
    writeFileSync(lock, "?");
    // Too young to count as abandoned, whenever the wait begins.
    const tomorrow = new Date(Date.now() + 86_400_000);
    utimesSync(lock, tomorrow, tomorrow);
    // Only Date is faked, so real timers still fire. The clock moves just by the steps of the
    // interval, 10 seconds every 20 ms, and a wait of one minute passes in about 120 ms.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
    const clock = setInterval(() => vi.setSystemTime(Date.now() + 10_000), 20);
    // Runs also when the test fails, so the false clock doesn't reach later tests.
    onTestFinished(() => {
      clearInterval(clock);
      vi.useRealTimers();
    });
    await expect(getToken(config)).rejects.toThrow(
      `Timed out waiting for another process to refresh ${config.credentialsPath}. If nothing else is running, remove ${lock} and retry.`,
    );
    expect(refreshes()).toBe(0);
    // A lock whose age can't be told is left in place, and the error leaves its removal to the
    // person.
    expect(readFileSync(lock, "utf8")).toBe("?");
  });
});

test("a damaged credentials file counts as none, and its log line quotes nothing", async () => {
  const { config } = await start();
  // Covers text that can't be parsed as well as valid JSON of the wrong shape. Each text must give
  // exactly one log line, hence four.
  for (const text of ['{"accessToken": "s3cret"', '{"accessToken": s3cret}', "[]", ""]) {
    writeFileSync(config.credentialsPath, text);
    await expect(getToken(config)).rejects.toThrow(HeadlessAuthError);
  }
  expect(config.logger.lines).toHaveLength(4);
  // Looks for the first letters only, so that a log line quoting just a piece of the token is
  // caught too.
  expect(config.logger.lines.join("\n")).not.toContain("s3c");
});
