import { withDocument } from "@kyr/pagewell-viewer/edits/documents.ts";
import { addForm, alteredLease, open, unopened } from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { expect, test, vi } from "vitest";
import { workOn } from "../testing/document-work.ts";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";

const ENTRIES = ["no pets are kept here", "3 May 2026", "12 Main Street", "Anna Berg", "The rent"];

test("a person fills in a PDF and signs it while the agent annotates it, and the file has it all", async () => {
  const { person, agent, bytesOf } = await workOn({ "lease.pdf": await alteredLease(addForm) });
  const { keyboard, mouse } = person.app.window;
  const viewer = await pdfViewer(person);
  const onShow = (selector: string) =>
    viewer.locator(`.pdfViewer:not(.Ormskel-Hidden) ${selector}`);
  /** The box of an element, which has none at the moment in which the document is replaced. */
  const shown = (selector: string) =>
    vi.waitUntil(() => onShow(selector).boundingBox(), { timeout: 20_000 });
  const clickAt = async (selector: string, right: number, down: number) => {
    const { x, y, width, height } = await shown(selector);
    await mouse.click(x + width * right, y + height * down);
  };
  const pickTool = (name: string) => viewer.getByRole("button", { name, exact: true }).click();

  let isDone = false;
  let highlights = 0;
  const annotate = async () => {
    while (!isDone) {
      const quoted = { page: 1 + (highlights % 3), quote: "ninety days" };
      const { ok, result } = await agent("annotate_pdf", {
        path: "lease.pdf",
        highlights: [quoted],
      });
      if (ok) highlights += 1;
      else expect(result).toContain("The person is typing");
    }
  };
  const annotating = annotate();

  // The pages are there before anybody can see them.
  await onShow('[name="surname"]').click();
  await keyboard.type("12000", { delay: 60 });
  await keyboard.press("Backspace");
  await keyboard.press("Backspace");
  await keyboard.type("50");
  await keyboard.press("Tab");
  await keyboard.press("Space");
  await keyboard.press("Control+s");

  const typed: [pageIndex: number, text: string][] = [];
  await pickTool("Add text");
  for (const pageIndex of [0, 1]) {
    const page = `[data-page-number="${pageIndex + 1}"]`;
    while ((await shown(page)).y > 300) await mouse.wheel(0, 100);
    // From below, because the bar of the text before lies under it.
    for (const [index, text] of ENTRIES.entries()) {
      await clickAt(page, 0.35, 0.6 - 0.06 * index);
      for (const word of text.split(/(?= )/)) {
        await keyboard.type(word, { delay: 60 });
        await keyboard.press("Control+s");
      }
      await keyboard.press("Escape");
      // The first text that is missing says more than all that went wrong after it.
      await onShow(page).getByText(text, { exact: true }).waitFor();
      typed.push([pageIndex, text]);
    }
    // Long enough for a change of the agent.
    await person.app.window.waitForTimeout(4000);
  }

  await pickTool("Draw");
  const { x, y, width, height } = await shown('[data-page-number="2"]');
  for (const right of [0.2, 0.3, 0.4]) {
    await mouse.move(x + width * right, y + height * 0.65);
    await mouse.down();
    await mouse.move(x + width * (right + 0.05), y + height * 0.68, { steps: 5 });
    await mouse.up();
  }
  await keyboard.press("Control+s");
  isDone = true;
  await annotating;

  const file = () => unopened(new Uint8Array(bytesOf("lease.pdf")));
  // Strokes that follow each other at once are one drawing.
  const strokes = () =>
    withDocument(open, new Uint8Array(bytesOf("lease.pdf")), async (pdf) =>
      (await (await pdf.getPage(2)).getAnnotations()).flatMap(({ inkLists }) => inkLists ?? []),
    );
  /** All that was put into the file, so that a failure says whether only some of it is lost. */
  const additions = async () => {
    const annotations = await file().listAnnotations();
    return {
      fields: (await file().listFields()).slice(0, 2).map(({ value }) => value),
      strokes: (await strokes()).length,
      texts: annotations
        .flatMap(({ pageIndex, text }) => (text ? [[pageIndex, text]] : []))
        .toSorted(),
      highlights: annotations.filter(({ type }) => type === "highlight").length,
    };
  };
  const fields = ["12050", true];
  await expect.poll(additions).toEqual({ fields, strokes: 3, texts: typed.toSorted(), highlights });
  expect(highlights).toBeGreaterThan(0);
});
