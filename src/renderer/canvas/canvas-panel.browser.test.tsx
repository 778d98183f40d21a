/*
 * Renders the canvas panel and the disk conflict question in a browser, against a scripted
 * desktop, and checks what the person sees and what the desktop is told. showPanel sets up the
 * window with its documents and returns the means to change the panel's props and to ask whether
 * the native viewer is covered. Most effects arrive later than the action that causes them, so the
 * tests poll for them before they go on.
 */
import { useCoverViewers } from "@kyr/agent-ui/lib/covering-dialogs.ts";
import { accessibilityViolations, renderScreen } from "@kyr/agent-ui/testing/render-screen.tsx";
import type { DesktopScript } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import type { ComponentProps } from "react";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { canvasWindow, JOB } from "../testing/canvas-window.ts";
import { withReload } from "./canvas.ts";
import { expandCanvas, openDocument } from "./canvas-operations.ts";
import { CanvasPanel, DiskConflictQuestion } from "./canvas-panel.tsx";
import { updateCanvas } from "./canvas-store.ts";
import { paneSize } from "./context-announcer.ts";
import { loadedDocument } from "./on-screen.ts";

type PanelProps = Partial<ComponentProps<typeof CanvasPanel>> & { hasDialog?: boolean };

function Dialog() {
  useCoverViewers();
  return null;
}

const CITATIONS = [
  { quote: "Owls are counted in October.", replyNumber: 1 },
  { quote: "The kestrel hovers.", replyNumber: 3 },
];

/**
 * Opens the documents and renders the panel for them. The script is spread last, so a test can
 * replace a default answer of the desktop, such as the bytes of a text.
 */
async function showPanel(docPaths: string[], script: DesktopScript = {}) {
  const { desktop } = canvasWindow(docPaths, {
    // A mount that asks for no version gets 2, the revision that the list below marks as current.
    mountViewerDocument: (_slot, _job, _path, _key, version = 2) => ({ known: true, version }),
    listDocumentVersions: () =>
      [1, 2].map((version) => ({
        version,
        hash: "a".repeat(64),
        size: 9,
        isCurrent: version === 2,
      })),
    openDocumentBytes: () => ({
      bytes: new TextEncoder().encode("text"),
      revision: "a".repeat(64),
    }),
    ...script,
  });
  const citationStrip = {
    citations: CITATIONS,
    activeIndex: 0,
    onSelect: vi.fn(),
    onReply: vi.fn(),
  };
  // The fixed size of the wrapper is what the test of the pane's size reckons with. A test's own
  // props come after the defaults and replace them.
  const screen = ({ hasDialog, ...props }: PanelProps) => (
    <div style={{ width: 400, height: 500 }}>
      <CanvasPanel
        activeCitationTarget={async () => null}
        onOpenExternalLink={() => {}}
        onFocus={() => {}}
        citationStrip={citationStrip}
        {...props}
      />
      <DiskConflictQuestion />
      {hasDialog && <Dialog />}
    </div>
  );
  const { rerender } = await renderScreen(screen({}), desktop);
  return {
    desktop,
    citationStrip,
    // Props from an earlier update are not kept: an update with an empty object takes the dialog
    // away again.
    update: (props: PanelProps) => rerender(screen(props)),
    // The last call tells the present state. Before the first call the viewer counts as not
    // covered.
    isCovered: () => desktop.setViewerCovered.mock.lastCall?.[0] ?? false,
  };
}

const button = (name: string) => page.getByRole("button", { name });
const desk = (active: boolean) => ({ active, onSelect() {}, content: <p>The desk</p> });

test("the native viewer is hidden for everything that the page shows in its place", async () => {
  const { update, isCovered } = await showPanel(["a.md", "b.pdf"]);
  const pressEscape = () => userEvent.keyboard("{Escape}");
  // Each pair has to end uncovered, or the next one would prove nothing. The last pair must stay
  // last: it leaves the dialog up and closes b.pdf itself, whose version button the first pair
  // needs.
  const covers: [cover: () => unknown, uncover: () => unknown][] = [
    [() => button("Current").click(), pressEscape],
    [() => button("Show all tabs").click(), pressEscape],
    [() => button("Collapse canvas").click(), expandCanvas],
    [() => update({ desk: desk(true) }), () => update({ desk: desk(false) })],
    [() => update({ hasDialog: true }), () => update({})],
    [() => update({ hasDialog: true }), () => button('Close tab "b.pdf"').click()],
  ];
  for (const [cover, uncover] of covers) {
    await cover();
    await expect.poll(isCovered).toBe(true);
    await uncover();
    await expect.poll(isCovered).toBe(false);
  }
});

test("the conflict dialog covers the viewer and takes nothing but an answer", async () => {
  const { desktop, isCovered } = await showPanel(["b.pdf"]);
  await expect.poll(loadedDocument).toBeDefined();
  const disk = "1".repeat(64);
  // With the clock held still, the quiet second cannot run out between the presses, however slowly
  // the browser handles them.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now());
  desktop.emit({ type: "document-conflict", agentId: JOB, docPath: "b.pdf", disk });
  await expect.element(page.getByRole("alertdialog")).toHaveFocus();
  await userEvent.keyboard("{Enter}{Escape} still typing{Tab}on {Enter}");
  await page.getByTestId("underlay").click({ position: { x: 2, y: 2 } });
  await expect
    .element(page.getByTestId("disk-conflict-dialog"))
    .toMatchTextContent("b.pdf changed on disk");
  expect(isCovered()).toBe(true);
  // Each of these presses came too early, and began the quiet second anew.
  clock.mockRestore();
  await expect.element(page.getByRole("alertdialog")).not.toHaveAttribute("aria-disabled");
  await userEvent.keyboard("{Tab}{Tab}{Enter}");
  // A single call shows that the early presses saved nothing. It carries the hash from the
  // conflict event, so the answer overwrites just the state of the file that the person was told
  // about.
  await expect.poll(() => desktop.saveOpenDocument.mock.calls).toEqual([[{ overwrite: disk }]]);
  await expect.poll(isCovered).toBe(false);
});

test("a document whose viewer was given up says why, and can be loaded again", async () => {
  const { desktop } = await showPanel(["b.pdf"], {
    viewerPage: () => Promise.reject(new Error("The viewer of b.pdf keeps crashing.")),
  });
  const failure = page.getByTestId("document-load-failure");
  await expect.element(failure).toMatchTextContent("The viewer of b.pdf keeps crashing.Retry");
  desktop.viewerPage.mockResolvedValue(null);
  await button("Retry").click();
  await expect.element(failure).not.toBeInTheDocument();
  // The fourth argument is the key of the mount, which ends in #1 after one retry.
  await expect.poll(() => desktop.mountViewerDocument.mock.lastCall?.[3]).toBe("job b.pdf#1");
});

test("a text that is loaded anew keeps the history of its person, beside what others have written", async () => {
  const bytesOf = (text: string) => ({
    bytes: new TextEncoder().encode(text),
    revision: "a".repeat(64),
  });
  const { desktop } = await showPanel(["a.md"], { openDocumentBytes: () => bytesOf("Owls.") });
  const editor = page.getByRole("textbox");
  await expect.element(editor).toMatchTextContent("Owls.");
  await editor.click();
  await userEvent.keyboard("{End} Mine.");
  desktop.openDocumentBytes.mockResolvedValue(bytesOf("Bats. Mine."));
  updateCanvas(JOB, withReload);
  await expect.element(editor).toMatchTextContent("Bats. Mine.");
  await editor.click();
  // Undo takes back only what the person typed. From "Bats. Mine." it removes " Mine." and leaves
  // the "Bats." that came with the reload, without going back to "Owls."
  await userEvent.keyboard("{ControlOrMeta>}z{/ControlOrMeta}");
  await expect.element(editor).toMatchTextContent("Bats.");
});

test("the rows above a document are those that it has a use for", async () => {
  const { update } = await showPanel(["b.pdf"]);
  const rows = () =>
    ["citation-strip", "version-toolbar", "canvas-read-only", "canvas-desk"].filter((id) =>
      page.getByTestId(id).query(),
    );
  await expect.element(button("Current")).toBeVisible();
  expect(rows()).toEqual(["citation-strip", "version-toolbar"]);
  expect(await accessibilityViolations()).toEqual([]);
  await button("Current").click();
  // With the last entry of the version menu chosen, the citations are no longer offered, while the
  // toolbar stays.
  await page.getByRole("menuitemradio").last().click();
  await expect.poll(rows).toEqual(["version-toolbar"]);
  openDocument(JOB, "/elsewhere/c.pdf", "pdf", { readOnly: true });
  await expect.poll(rows).toEqual(["citation-strip", "canvas-read-only"]);
  // This call doesn't ask for read-only, so here the label comes from the document itself, and its
  // title speaks of DOCX.
  openDocument(JOB, "minutes.odt", "inkwright");
  const label = page.getByTestId("canvas-read-only");
  await expect.element(label).toHaveAttribute("title", expect.stringContaining("as DOCX"));
  await update({ desk: desk(true) });
  expect(rows()).toEqual(["canvas-desk"]);
  expect(page.getByRole("tab", { selected: true }).query()).toBeNull();
});

test("the citation strip steps through the citations and leads back to the reply", async () => {
  const { citationStrip, update } = await showPanel(["a.md"]);
  await expect.element(button("Previous citation")).toBeDisabled();
  await button("Next citation").click();
  expect(citationStrip.onSelect.mock.calls).toEqual([[1]]);
  // The strip doesn't move by itself: it reports index 1 and waits for its owner to pass that
  // back. Index 1 is then shown as "Citation 2 of 2".
  await update({ citationStrip: { ...citationStrip, activeIndex: 1 } });
  await expect.element(button("Next citation")).toBeDisabled();
  await expect
    .element(page.getByTestId("citation-strip"))
    .toHaveTextContent("Citation 2 of 2‹›“The kestrel hovers.”Reply 3 ↗");
  await button("Reply 3 ↗").click();
  expect(citationStrip.onReply).toHaveBeenCalledOnce();
});

test("the content's size is known while the canvas is there", async () => {
  await showPanel(["a.md"]);
  // Only the content is measured: 412 of the wrapper's 500 pixels in height. Closing the last tab
  // removes the canvas, and the size becomes null.
  await expect.poll(paneSize.get).toEqual({ width: 400, height: 500 - 52 - 36 });
  await button('Close tab "a.md"').click();
  await expect.poll(paneSize.get).toBeNull();
});

// Both clicks are on a document that is already on top. selectTab and openDocument each end in a
// reload then, but only if the document on screen has failed to load, so the test waits for the
// failure to show before it clicks.
test.each<[string, () => unknown]>([
  ["its tab", () => page.getByRole("tab").click()],
  ["a link to it", () => openDocument(JOB, "a.md", "unrecognized")],
])("a text file that was missing is read again after a click on %s", async (_, click) => {
  const { desktop } = await showPanel(["a.md"], {
    openDocumentBytes: () => Promise.reject(new Error("It is missing.")),
  });
  const failure = page.getByTestId("document-load-failure");
  await expect.element(failure).toBeVisible();
  // The file has to be back before the click, since the click is what sets off the new reading.
  desktop.openDocumentBytes.mockResolvedValue({
    bytes: new TextEncoder().encode("It is back."),
    revision: "a".repeat(64),
  });
  await click();
  await expect.element(page.getByText("It is back.")).toBeVisible();
});
