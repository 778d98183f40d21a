import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { type Person, sitDown } from "../testing/person.ts";
import { sitDownSignedIn } from "../testing/shared-person.ts";

/** Has what means something else in a link. */
const REPORT = "Report #2 (50% done).pdf";

/** A folder with a report of 150 pages, and notes. */
async function folderOfDocuments(): Promise<string> {
  const folder = join(temporaryFolder(), "Birds of the motorway");
  mkdirSync(folder);
  const pages = Array.from({ length: 150 }, (_, page) =>
    paragraph(300, `This is page ${page + 1} of the report on birds.`, "It has two lines."),
  );
  pages[99]!.push(...paragraph(500, "The kestrel hovers over the motorway at dusk."));
  pages[119]!.push(...paragraph(400, "The osprey dives for trout in the reservoir."));
  writeFileSync(join(folder, REPORT), await samplePdf(pages));
  writeFileSync(
    join(folder, "notes.md"),
    "# Field notes\n\nThe counting of the owls starts on 4 October.\nBring a torch and a thermos.\n",
  );
  return folder;
}

const MODEL = "POST /ai/v1/responses";

/** The parts of the docked chat that these tests read. */
function chatOf(person: Person) {
  return {
    text: (text: string | RegExp) => person.chat().getByText(text, { exact: true }),
    working: () => person.chat().getByTestId("chat-working"),
    /** Whatever is typed goes into the message. */
    writesOn: () =>
      expect.poll(() => person.message().evaluate((field) => field.matches(":focus"))).toBe(true),
  };
}

test("a person signs in, asks about documents, answers, stops, and goes on after a restart", async () => {
  const person = await sitDown(await folderOfDocuments());
  const { services, button, message, citation, look } = person;
  const { text, working, writesOn } = chatOf(person);
  await person.signIn();
  await look("1-signed-in");

  await person.startJob("Where does the kestrel hover?");
  await working().waitFor();
  const kestrel = citation(`${REPORT} · p.100`);
  await kestrel.waitFor();
  await look("2-answer");
  expect(await kestrel.getAttribute("data-citation-grounding")).not.toBeNull();
  await kestrel.click();
  const closeTab = button(`Close tab "${REPORT}"`);
  await closeTab.click();
  // An overview is of the document on screen, if there is one.
  await closeTab.waitFor({ state: "detached" });

  await person.ask("Summarise the documents");
  await person.chat().getByRole("button", { name: "notes.md", exact: true }).click();
  await citation("notes.md · p.1").waitFor();
  await look("3-answered");
  await writesOn();

  const wait = services.faults.plan(MODEL, { kind: "delay", ms: 60_000 });
  await person.ask("Where does the osprey dive?");
  await button("Stop the running agent").click();
  await text("Stopped").waitFor();
  await look("4-stopped");
  wait();
  await writesOn();

  await message().fill("And where does it");
  await button("New task").click();
  await button(/^Open a folder/).click();
  await message().fill("Which birds");
  await button("New task").click();
  await button(/^Open a folder/).click();
  await expect.poll(() => message().inputValue()).toBe("Which birds");
  await button("Where does the kestrel hover? waiting for you").click();
  await expect.poll(() => message().inputValue()).toBe("And where does it");

  await person.restart();
  await button("Where does the kestrel hover? resumable").click();
  // Whoever writes before this is back sends both.
  await expect.poll(() => message().inputValue()).toBe("And where does it");
  // The agent is still on its way.
  await message().fill("Thank you");
  await message().press("Enter");
  await message().pressSequentially("And now");
  await text(/^You're welcome/).waitFor();
  expect(await message().inputValue()).toBe("And now");
  await text("Stopped").waitFor();
  await look("5-after-restart");
  await person.ask("Where does the osprey dive?");
  await citation(`${REPORT} · p.120`).waitFor();
});

test("a message that follows at once waits for its turn, and a double click on Send stops nothing", async () => {
  const person = await sitDownSignedIn(temporaryFolder());
  const model = await person.connectScriptedModel();
  const { text, working } = chatOf(person);
  for (const round of ["one", "two", "three"]) {
    if (round !== "one") await person.button("New task").click();
    await person.startJob(`say First ${round}.`);
    await person.ask(`say Second ${round}.`);
    await text(`First ${round}.`).waitFor();
    await text(`Second ${round}.`).waitFor();
  }

  const goOn = model.holdBefore("all.");
  await person.message().fill("say That is all.");
  const { mouse } = person.app.window;
  await person.button("Send").click();
  await working().waitFor();
  await person.button("Stop the running agent").waitFor();
  await mouse.down({ clickCount: 2 });
  await mouse.up({ clickCount: 2 });
  goOn();
  await text("That is all.").waitFor();
});

test("a task that ends badly says why, and goes on with the next message", async () => {
  const person = await sitDown(await folderOfDocuments());
  const { services, citation, look } = person;
  const { text, working } = chatOf(person);
  await person.signIn();

  const refuse = services.faults.plan(MODEL, {
    kind: "refuse",
    status: 402,
    body: { error: { message: "Your credits are used up." } },
  });
  await person.startJob("Where does the kestrel hover?");
  await person.button("Close").click();
  await person.chat().getByTestId("chat-error").waitFor();
  await look("refused");
  refuse();

  const wait = services.faults.plan(MODEL, { kind: "delay", ms: 60_000 });
  await person.ask("Where does the kestrel hover?");
  await working().waitFor();
  // As the system ends a process when it runs out of memory.
  execFileSync("pkill", [
    "-KILL",
    "-P",
    String(person.app.process.pid),
    "-f",
    "--",
    "--mode worker",
  ]);
  await text("This task stopped with an error.").waitFor();
  await look("killed");
  wait();

  await person.ask("Where does the kestrel hover?");
  await citation(`${REPORT} · p.100`).waitFor();
  await look("recovered");

  // Another program of this person's signs them out.
  rmSync(person.configHome, { recursive: true });
  await person.ask("Where does the osprey dive?");
  await expect
    .poll(() => person.app.page.evaluate(async () => (await kyrIpc.getAuthStatus()).signedIn))
    .toBe(false);
  await person.button("Sign in to Veltrane Tavri").waitFor();
});
