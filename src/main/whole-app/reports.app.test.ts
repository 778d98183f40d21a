import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { APP_ORIGIN } from "@kyr/desktop-protocol/app-origin.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { spansIn } from "@kyr/harness/observability/testing/received-spans.ts";
import { type ReceivedKind, receivedFile } from "@kyr/local-services/reports/received-log.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import type { Event } from "@sentry/node";
import { expect, test } from "vitest";
import { stageInstalledApp } from "../testing/installed-app.ts";
import { type Person, sitDown } from "../testing/person.ts";

declare const kyrIpc: DesktopClient;

// Each of these holds "zebra", and no trace may hold any but the last.
const KEY = "sk-ant-zebrakey0123456789abcdefgh";
const PASSWORD = "zebrapassword";
const HOME_NAME = "zebrahome";
const SHARED_WORD = "zebramerger";

const installed = stageInstalledApp({ name: "Zebra Apps" });

/** Uses an installed app on documents full of marker words, then crashes each of its processes. */
async function workAndCrash({ allowsReports }: { allowsReports: boolean }) {
  const maker = await startTestServices();
  const home = join(temporaryFolder(), HOME_NAME);
  const folder = join(home, "Documents");
  const document = join(folder, `${SHARED_WORD} Plan.md`);
  mkdirSync(folder, { recursive: true });
  const failure = `could not read ${document} with token=${KEY}`;
  const trap = join(home, "trap.mjs");
  writeFileSync(
    trap,
    `process.on("SIGUSR2", () => { throw new Error(${JSON.stringify(failure)}); });`,
  );

  const env = {
    HOME: home,
    NODE_OPTIONS: `--import=${pathToFileURL(trap)}`,
    TESSARY_TRACE_RELAY_URL: maker.origin,
    TESSARY_CRASH_REPORTS_DSN: `${maker.origin.replace("//", "//key@")}/1`,
    TESSARY_UPDATE_FEED_URL: maker.origin,
  };
  const person = await sitDown(folder, env, installed.entry);
  await person.signIn();
  if (!allowsReports) {
    const off = { shareChats: false, sendErrorReports: false };
    await person.app.page.evaluate((off) => kyrIpc.setPrivacyPreferences(off), off);
    await person.restart();
  }
  const requestCount = () =>
    maker.requestCount("POST /api/public/otel/v1/traces") +
    maker.requestCount("POST /api/:project/envelope/");
  const earlierRequests = requestCount();
  const { page } = person.app;
  const email = (await page.evaluate(() => kyrIpc.getAuthStatus())).identity!.email!;
  writeFileSync(document, `The ${SHARED_WORD} is led by ${email}.\n\ndb_password: ${PASSWORD}\n`);
  await person.connectScriptedModel();
  await person.startJob(`call read ${JSON.stringify({ path: document })}\nsay Use ${KEY}. Done.`);
  await eventually(async () => {
    const [job] = await page.evaluate(() => kyrIpc.listAgents());
    const chat = await page.evaluate((id) => kyrIpc.getChat(id), job!.id);
    expect(chat.at(-1)).toMatchObject({ role: "assistant" });
    expect(JSON.stringify(chat.at(-1))).toContain("Done.");
  });

  const received = (kind: ReceivedKind) => {
    const file = receivedFile(maker.dataFolder, kind);
    return existsSync(file) ? readFileSync(file, "utf8").trim().split("\n") : [];
  };
  if (allowsReports)
    await eventually(() => expect(received("traces").join()).toContain("agent.turn"));
  await crashOtherProcesses(person, `${failure} for ${email}`);
  if (allowsReports) await eventually(() => expect(received("crashes")).toHaveLength(3));
  const ended = once(person.app.process, "exit");
  person.app.process.kill("SIGUSR2");
  expect(await ended).toEqual([1, null]);
  return { email, received, newRequests: requestCount() - earlierRequests };
}

/** Makes the harness and the page throw, and kills the process of a viewer. */
async function crashOtherProcesses(person: Person, failure: string): Promise<void> {
  const { page, window, process: main } = person.app;
  const harness = execFileSync("pgrep", ["-P", String(main.pid), "-f", "--", "--mode worker"]);
  process.kill(Number.parseInt(String(harness), 10), "SIGUSR2");
  await eventually(async () => {
    expect(await page.evaluate(() => kyrIpc.listAgents())).toMatchObject([{ state: "error" }]);
  });

  // The composer trims its text while it renders.
  await page.evaluate((message) => {
    const { trim } = String.prototype;
    String.prototype.trim = function () {
      if (String(this) === "crash") throw new RangeError(message);
      return trim.call(this);
    };
  }, failure);
  await person.message().fill("crash");
  await page.getByText("Tessary hit an unexpected error.").waitFor();
  await page.evaluate(() => kyrIpc.getAppInfo());

  // Last, because the driver gives up on a window once any of its frames has crashed.
  const viewer = window.frames().find((frame) => frame.url().includes("viewer=visible"))!;
  const session = await window.context().newCDPSession(viewer);
  const crashed = new Promise((resolve) => session.once("Inspector.targetCrashed", resolve));
  session.send("Page.crash").catch(() => {});
  await crashed;
}

test("what an installed app reports holds nothing that is withheld", async () => {
  const { email, received } = await workAndCrash({ allowsReports: true });

  const spans = received("traces").flatMap(spansIn);
  const named = (name: string) => spans.find((span) => span.name === name)!;
  const turn = named("agent.turn");
  expect(turn.attributes).toMatchObject({
    "session.id": named("desktop.createAgent").attributes["session.id"],
    "langfuse.environment": "production",
  });
  expect(JSON.stringify(named("read"))).toContain(`The ${SHARED_WORD} is led by [account email].`);
  for (const marker of ["zebrakey", PASSWORD, HOME_NAME, email]) {
    expect(received("traces").join()).not.toContain(marker);
  }

  expect(received("crashes").join()).not.toMatch(new RegExp(`zebra|${RegExp.escape(email)}`, "i"));
  const events = received("crashes").map((envelope): Event => JSON.parse(envelope)[2]);
  const thrown = (type: string, value: string, frames: unknown = expect.anything()) => ({
    values: expect.arrayContaining([{ type, value, stacktrace: { frames } }]),
  });
  const pageScript = expect.stringContaining(`${APP_ORIGIN}/assets/`);
  const message = "could not read <path> with token=<token>";
  expect(events).toHaveLength(4);
  for (const event of [
    {
      exception: thrown("Error", "Harness exited unexpectedly"),
      tags: expect.objectContaining({
        "harness.exit_code": "1",
        "langfuse.trace_id": turn.traceId,
      }),
    },
    { message: "'renderer' process exited with 'crashed'" },
    {
      exception: thrown(
        "RangeError",
        `${message} for <email>`,
        expect.arrayContaining([expect.objectContaining({ filename: pageScript })]),
      ),
      debug_meta: {
        images: expect.arrayContaining([expect.objectContaining({ code_file: pageScript })]),
      },
    },
    {
      exception: thrown("Error", message),
      tags: { stage: "uncaughtException", "error.name": "Error" },
    },
  ]) {
    expect(events).toContainEqual(expect.objectContaining(event));
  }
});

test("with both switches off the relay and the ingest receive nothing", async () => {
  expect(await workAndCrash({ allowsReports: false })).toHaveProperty("newRequests", 0);
});
