/*
 * Drives the running app through its page as a person would, against local test services. sitDown
 * prepares the account services, a browser, the documents and the app, and returns helpers that
 * act on whichever app runs at the moment. Planned faults on the model's address hold or refuse
 * answers, so that the tests can stop, kill or fail a task at a known point. The steps of a test
 * build on each other, so their order matters.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { catchOpened, createAccount, openPersonsBrowser } from "./testing/persons-browser.ts";
import { startApp } from "./testing/running-app.ts";

/** Names a folder for a picture of each step, for whoever wants to look at them. */
const { TEST_PICTURES } = process.env;

/** Has what means something else in a link. */
const REPORT = "Report #2 (50% done).pdf";

/** A folder with a report of 150 pages, and notes. */
async function folderOfDocuments(): Promise<string> {
  const folder = join(temporaryFolder(), "Birds of the motorway");
  mkdirSync(folder);
  const pages = Array.from({ length: 150 }, (_, page) =>
    paragraph(300, `This is page ${page + 1} of the report on birds.`, "It has two lines."),
  );
  // Indexes start at 0, so index 99 is page 100, which the citation has to name. In the same way,
  // index 119 below is page 120.
  pages[99]!.push(...paragraph(500, "The kestrel hovers over the motorway at dusk."));
  pages[119]!.push(...paragraph(400, "The osprey dives for trout in the reservoir."));
  writeFileSync(join(folder, REPORT), await samplePdf(pages));
  writeFileSync(
    join(folder, "notes.md"),
    "# Field notes\n\nThe counting of the owls starts on 4 October.\nBring a torch and a thermos.\n",
  );
  return folder;
}

/**
 * The request that the planned faults apply to.
 */
const MODEL = "POST /ai/v1/responses";

/** A person with a cloud account, a browser and a folder of documents, in front of the app. */
async function sitDown() {
  const services = await startTestServices();
  const browser = await openPersonsBrowser();
  const opened = catchOpened();
  const folder = await folderOfDocuments();
  const configHome = temporaryFolder();
  const env = {
    ...opened.env,
    TESSARY_CLOUD_API_URL: services.origin,
    TESSARY_CLOUD_DASHBOARD_URL: services.origin,
    TESSARY_JUDGE_URL: services.origin,
    XDG_CONFIG_HOME: configHome,
    KYR_AUTOMATION_PICK: folder,
  };
  // Not a constant, because restart puts a new app here. The helpers below read it at each call,
  // so they find the new page without being made again.
  let app = await startApp(env);
  // Closes the app that runs at the end, even if the test fails halfway.
  onTestFinished(() => app.close());

  const person = {
    services,
    folder,
    opened,
    button: (name: string) => app.page.getByRole("button", { name, exact: true }),
    link: (name: string) => app.page.getByRole("link", { name }),
    text: (text: string | RegExp) => app.page.getByText(text, { exact: true }),
    message: () => app.page.getByLabel("Message"),
    async signIn() {
      await person.button("Sign in to Veltrane Tavri").click();
      const page = await browser.newPage();
      // The app's attempt to open a browser is caught, and its address is opened in the test's
      // browser instead.
      await page.goto(await opened.next());
      await createAccount(page);
    },
    async ask(text: string) {
      await person.message().fill(text);
      await person.button("Send").click();
    },
    /** Whatever is typed goes into the message. */
    async writesOn() {
      const hasFocus = () => person.message().evaluate((field) => field.matches(":focus"));
      // The focus may arrive a little later, so the check is repeated until it holds.
      await eventually(async () => expect(await hasFocus()).toBe(true));
    },
    async restart() {
      await app.close();
      // The same environment and user data, so the sign-in and the jobs outlive the restart.
      app = await startApp(env, app.userData);
    },
    /** Ends the agents' processes as the system does when it runs out of memory. */
    killAgents() {
      // -P keeps to children of this app's process, and -f matches the whole command line. The
      // "--" ends the options, as the pattern itself begins with dashes. pkill fails when nothing
      // matches, and execFileSync then throws, so an agent must be running.
      execFileSync("pkill", ["-KILL", "-P", String(app.process.pid), "-f", "--", "--mode worker"]);
    },
    /** Another program of this person's signs them out. */
    signOutElsewhere() {
      // The app was given this folder as XDG_CONFIG_HOME, and loses what is stored there while it
      // runs.
      rmSync(configHome, { recursive: true });
    },
    async look(name: string) {
      if (TEST_PICTURES) await app.window.screenshot({ path: join(TEST_PICTURES, `${name}.png`) });
    },
  };
  return person;
}

test("a person signs in, asks about documents, answers, stops, and goes on after a restart", async () => {
  const person = await sitDown();
  const { services, folder, opened, button, link, text, message, look } = person;
  await button("Sign in to Veltrane Tavri").waitFor();
  await look("1-sign-in");
  await person.signIn();
  await button("Choose a folder…").waitFor();
  await look("2-signed-in");
  await button("Choose a folder…").click();
  await button("Change folder…").waitFor();
  await look("3-folder");

  await person.ask("Where does the kestrel hover?");
  await text("Working…").waitFor();
  await look("4-working");
  const citation = link(`${REPORT}, page 100`);
  await citation.waitFor();
  await look("5-answer");
  // The block differs by document, so only its form is checked.
  expect(await citation.getAttribute("href")).toMatch(/\.pdf#page=100&block=\w+$/);
  await citation.click();
  // The opened path has the "#", the spaces and the "%" of the name intact, so they survived the
  // way through the link.
  expect(await opened.next()).toBe(join(folder, REPORT));

  await person.ask("Summarise the documents");
  await button("notes.md").waitFor();
  await look("6-question");
  await button("notes.md").click();
  await link("notes.md, lines 3–4").waitFor();
  await look("7-answered");
  await person.writesOn();

  // Holds the answer back for a minute, so the task is surely still running when Stop is clicked.
  const wait = services.faults.plan(MODEL, { kind: "delay", ms: 60_000 });
  await person.ask("Where does the osprey dive?");
  await button("Stop").click();
  await text("Stopped").waitFor();
  await look("8-stopped");
  wait();
  await person.writesOn();

  // Leaves a draft in this job and another in the new task. Going back and forth must bring back
  // each one in its own place.
  await message().fill("And where does it");
  await button("New task").click();
  await message().fill("Which birds");
  // A job is named after its first message, and the button's name ends with the job's state. After
  // the restart that state is "resumable".
  await button("Where does the kestrel hover? waiting for you").click();
  await eventually(async () => expect(await message().inputValue()).toBe("And where does it"));
  await button("New task").click();
  await eventually(async () => expect(await message().inputValue()).toBe("Which birds"));

  await person.restart();
  await button("Where does the kestrel hover? resumable").click();
  // The agent is still on its way.
  await message().fill("Thank you");
  await message().press("Enter");
  // Typed while the first message may still be waiting for the agent. The answer's arrival must
  // neither clear this text nor send it.
  await message().pressSequentially("And now");
  await text(/^You're welcome/).waitFor();
  expect(await message().inputValue()).toBe("And now");
  // The stop from before the restart is still part of the conversation.
  await text("Stopped").waitFor();
  await look("9-after-restart");
  // The question that was stopped earlier now gets its answer.
  await person.ask("Where does the osprey dive?");
  await link(`${REPORT}, page 120`).waitFor();
  await look("10-next-answer");
});

test("a task that ends badly says why, and goes on with the next message", async () => {
  const person = await sitDown();
  const { services, button, link, text, look } = person;
  await person.signIn();
  await button("Choose a folder…").click();

  // plan returns a function, which the test calls once the step that needed the fault is over.
  const refuse = services.faults.plan(MODEL, {
    kind: "refuse",
    status: 402,
    body: { error: { message: "Your credits are used up." } },
  });
  await person.ask("Where does the kestrel hover?");
  await text(/^Error: /).waitFor();
  await look("refused");
  refuse();

  const wait = services.faults.plan(MODEL, { kind: "delay", ms: 60_000 });
  await person.ask("Where does the kestrel hover?");
  // Waits until the task is under way, so that there is an agent process to kill.
  await text("Working…").waitFor();
  person.killAgents();
  await text("This task stopped with an error.").waitFor();
  await look("killed");
  wait();

  await person.ask("Where does the kestrel hover?");
  await link(`${REPORT}, page 100`).waitFor();
  await look("recovered");

  // The sign-out shows only with the next message, which brings the sign-in button back.
  person.signOutElsewhere();
  await person.ask("Where does the osprey dive?");
  await button("Sign in to Veltrane Tavri").waitFor();
});
