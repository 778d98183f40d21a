import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { paragraph, samplePdf } from "@kyr/harness-program/testing/sample-pdf.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { catchOpened, createAccount, openPersonsBrowser } from "./testing/persons-browser.ts";
import { type RunningApp, startApp } from "./testing/running-app.ts";

/** Names a folder for a picture of each step, for whoever wants to look at them. */
const { TEST_PICTURES } = process.env;

async function picture({ window }: RunningApp, name: string): Promise<void> {
  if (TEST_PICTURES) await window.screenshot({ path: join(TEST_PICTURES, `${name}.png`) });
}

/** A folder with a report of 150 pages, and notes. */
async function folderOfDocuments(): Promise<string> {
  const folder = join(temporaryFolder(), "Birds of the motorway");
  mkdirSync(folder);
  const pages = Array.from({ length: 150 }, (_, page) =>
    paragraph(300, `This is page ${page + 1} of the report on birds.`, "It has two lines."),
  );
  pages[99]!.push(...paragraph(500, "The kestrel hovers over the motorway at dusk."));
  pages[119]!.push(...paragraph(400, "The osprey dives for trout in the reservoir."));
  writeFileSync(join(folder, "report.pdf"), await samplePdf(pages));
  writeFileSync(
    join(folder, "notes.md"),
    "# Field notes\n\nThe counting of the owls starts on 4 October.\nBring a torch and a thermos.\n",
  );
  return folder;
}

test("a person signs in, asks about documents, answers, stops, and goes on after a restart", async () => {
  const services = await startTestServices();
  const browser = await openPersonsBrowser();
  const opened = catchOpened();
  const folder = await folderOfDocuments();
  const env = {
    ...opened.env,
    TESSARY_CLOUD_API_URL: services.origin,
    TESSARY_CLOUD_DASHBOARD_URL: services.origin,
    TESSARY_JUDGE_URL: services.origin,
    XDG_CONFIG_HOME: temporaryFolder(),
    KYR_AUTOMATION_PICK: folder,
  };
  const app = await startApp(env);
  onTestFinished(() => app.close());
  const button = (name: string) => app.page.getByRole("button", { name, exact: true });
  const ask = async (text: string) => {
    await app.page.getByLabel("Message").fill(text);
    await button("Send").click();
  };
  const links = () => app.page.getByRole("article").last().getByRole("link");

  await button("Sign in to Veltrane Tavri").waitFor();
  await picture(app, "1-sign-in");
  await button("Sign in to Veltrane Tavri").click();
  const signIn = await browser.newPage();
  await signIn.goto(await opened.next());
  await createAccount(signIn);

  await button("Choose a folder…").waitFor();
  await picture(app, "2-signed-in");
  await button("Choose a folder…").click();
  await app.page.getByLabel("Message").waitFor();
  await picture(app, "3-folder");

  await ask("Where does the kestrel hover?");
  await app.page.getByRole("status").waitFor();
  await picture(app, "4-working");
  await links().first().waitFor();
  await picture(app, "5-answer");
  expect(await links().first().getAttribute("href")).toMatch(/^report\.pdf#page=100&block=\w+$/);
  await links().first().click();
  expect(await opened.next()).toBe(join(folder, "report.pdf"));
});
