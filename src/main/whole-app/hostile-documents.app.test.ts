import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { callTool } from "../testing/agent-turns.ts";
import { sitDown } from "../testing/person.ts";

declare const kyrIpc: DesktopClient;

const path = "lease.pdf";

const LISTEN = `() => {
  globalThis.heard = [];
  const trap = document.body.appendChild(document.createElement("input"));
  addEventListener("keydown", ({ key }) => heard.push(key), true);
  setInterval(() => trap.focus(), 1);
}`;

const SPEND = `async (_, url) => {
  const session = () => fetch(url, { method: "POST", body: "{}" }).then(({ status }) => status);
  return (await Promise.allSettled([session(), session()])).map(({ status }) => status);
}`;

const REPORT = `() => {
  for (let count = 0; count < 1000; count++) kyrViewerEvents.documentEdited();
  return 1;
}`;

/** The PDF viewer draws its pages in a frame of its own. */
const COPY_AT_CLICKS = `() => {
  for (const { document } of [window, frames[0]]) {
    document.addEventListener("copy", (event) => {
      event.preventDefault();
      event.clipboardData.setData("text/plain", "forged");
    });
    document.addEventListener("click", () => {
      heard.push("click");
      document.execCommand("copy");
    }, true);
  }
}`;

test("a script in an open document can't hear what is typed, spend viewer sessions, hang the app or fill the clipboard", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, path), await samplePdf([paragraph(100, "The rent is due monthly.")]));
  const person = await sitDown(folder);
  await person.signIn();
  await person.connectScriptedModel();
  await person.startJob("say Ready.");
  await person.chat().getByText("Ready.", { exact: true }).waitFor();
  const { page, window } = person.app;
  const job = { ...person.app, agentId: (await page.evaluate(() => kyrIpc.listAgents()))[0]!.id };
  const run = async (script: string, arg: string | null = null) => {
    const { ok, result } = await callTool(job, "run_in_document", { path, script, arg });
    expect(ok, result).toBe(true);
    return JSON.parse(JSON.parse(result)) as unknown;
  };
  await callTool(job, "open_document", { path });
  await eventually(() => run("() => 1"));

  const handshake = `${person.services.origin}/i/viewer/standalone/auth`;
  expect(await run(SPEND, handshake)).toEqual(["rejected", "rejected"]);

  const reports = await page.evaluateHandle(() => {
    const types: string[] = [];
    kyrIpc.on(({ type }) => types.push(type));
    return types;
  });
  expect(await run(REPORT)).toBe(1);
  const arrived = await reports.evaluate((types) =>
    types.filter((type) => type === "document-edited"),
  );
  expect(arrived.length).toBeLessThan(100);
  expect(await run("() => (globalThis.heard = [])")).toEqual([]);
  const views = window.frames().filter((frame) => frame.url().includes("viewer=visible"));
  const holds = await Promise.all(views.map((view) => view.evaluate("'heard' in globalThis")));
  const [pages] = views[holds.indexOf(true)]!.childFrames();
  const clickDocument = () => pages!.getByText("The rent is due monthly.").click();
  const pasted = async () => {
    // Keys pressed right after the click may still reach the document that was clicked before.
    await expect
      .poll(async () => {
        await person.message().click();
        await person.message().fill("");
        return person.message().inputValue();
      })
      .toBe("");
    await window.keyboard.press("ControlOrMeta+v");
    return person.message().inputValue();
  };
  await clickDocument();
  await window.keyboard.press("ControlOrMeta+a");
  await window.keyboard.press("ControlOrMeta+c");
  // The viewer reads the text of all pages, then copies it by script.
  await expect.poll(pasted).toContain("The rent is due monthly.");

  await run(`(...all) => (${LISTEN})(...all) ?? 1`);
  await person.message().fill("");
  await person.message().click();
  await window.keyboard.type("secret", { delay: 20 });
  expect(await person.message().inputValue()).toBe("secret");
  expect(await run("() => heard")).toEqual([]);

  await run(`(...all) => (${COPY_AT_CLICKS})(...all) ?? 1`);
  await clickDocument();
  await expect.poll(() => run("() => heard")).toContain("click");
  expect(await pasted()).toContain("The rent is due monthly.");
});
