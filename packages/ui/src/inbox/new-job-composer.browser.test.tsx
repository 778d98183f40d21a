/*
 * Drives the new-job screen in a browser as a person would and checks what reaches the host's
 * callbacks. A helper mounts it with callbacks that mostly succeed and returns the onCreate spy;
 * each test replaces the callbacks that should fail, hang or answer differently. Tests about
 * timing hold a promise open, act in the meantime and then settle it, so the order of events is
 * fixed and not left to chance.
 */
import { frameDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import type { ExternalSession, ExternalSessionCatalog } from "@kyr/desktop-protocol/results.ts";
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { listingOf } from "../testing/desk-records.ts";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { NewJobComposer } from "./new-job-composer.tsx";
import type { NewJobComposerProps } from "./start-screen-props.ts";
import { SAMPLE_QUESTION } from "./start-state.ts";

/**
 * The overrides are spread last, so a test can replace a default or, by passing undefined, take it
 * away. By default, dropping "a.pdf" yields "/home/a.pdf", and every thumbnail fails, so the cards
 * have to work without pictures.
 */
async function showScreen(props: Partial<NewJobComposerProps> = {}) {
  const onCreate = vi.fn();
  await renderScreen(
    <div className="flex h-screen flex-col">
      <NewJobComposer
        onCreate={onCreate}
        onBrowse={async () => "/work"}
        onDeskListing={async () => listingOf("old/", "a.pdf", "b.PDF", "notes.md")}
        onDropDocuments={async (files) => files.map(({ name }) => `/home/${name}`)}
        onPrepareSample={async () => {}}
        onThumbnail={() => Promise.reject(new Error("none"))}
        {...props}
      />
    </div>,
  );
  return onCreate;
}

/** Drops files beside the screen, as on the sidebar. */
function drop(...names: string[]): void {
  // The event must bubble, because it starts at the body and a listener further up would otherwise
  // miss it. The files are empty; just their names matter.
  const dataTransfer = new DataTransfer();
  for (const name of names) dataTransfer.items.add(new File([], name));
  document.body.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true }));
}

/**
 * A string has to match the whole name, so "Start" finds no longer label. A pattern is matched as
 * written.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const card = (name: string) => page.getByRole("checkbox", { name: `Select ${name}` });
const field = () => page.getByRole("textbox");
/**
 * Retries until the text is visible. Tests therefore await it both as a check and as a way to let
 * an asynchronous step finish.
 */
const seen = (text: string | RegExp) => expect.element(page.getByText(text)).toBeVisible();

// Fixes the size before each test, so the layout doesn't depend on what ran earlier.
beforeEach(() => page.viewport(1100, 700));

test("a folder's selection frames the request, which starts with the default model", async () => {
  // The default model is not among the options, which are empty, and must still reach onCreate.
  const onCreate = await showScreen({ defaultModel: "unlisted", modelOptions: [] });
  expect(await accessibilityViolations()).toEqual([]);
  await button("Open a folder").click();
  await card("folder old").click();
  await expect
    .element(field())
    .toHaveAttribute("placeholder", "What do you need done with this folder?");
  await card("a.pdf").click();
  expect(await accessibilityViolations()).toEqual([]);
  await field().fill("  First line\nsecond  ");
  await button("Start").click();
  // The text is trimmed and its first line becomes the title. The frame names "a.pdf" before
  // "old/", although the folder was picked first.
  expect(onCreate.mock.calls).toEqual([
    [
      "First line",
      { folder: "/work" },
      frameDeskSelection("First line\nsecond", ["a.pdf", "old/"]),
      { modelId: "unlisted", thinkingLevel: "medium" },
      false,
    ],
  ]);
  // A folder is already the workspace, so the dropped document is refused with an explanation.
  drop("c.pdf");
  await seen(/^This task works in the folder \/work, so a document cannot be added/);
});

test("a subfolder that fails leads back to the top, and a top that fails gives the folder up", async () => {
  const onDeskListing = vi.fn<NonNullable<NewJobComposerProps["onDeskListing"]>>(
    async (_folder, options) => {
      // The plain listing of the top comes without options and succeeds. A subfolder or a search
      // passes options and fails, with its name in the message, so the visible text tells which
      // request it was.
      if (options) throw new Error(`No ${options.directory}${options.filter}.`);
      return listingOf("old/");
    },
  );
  await showScreen({ onDeskListing });
  await button("Open a folder").click();
  await card("folder old").dblClick();
  await seen("No old.");
  await expect.element(card("folder old")).toBeVisible();
  // The top listing itself fails this time. There is no level above to return to, so the landing
  // view comes back.
  await page.getByRole("searchbox").fill("x");
  await seen("No x.");
  await seen("Drop files here");
});

test("each document is on the desk once, and a removed one leaves the selection", async () => {
  // The chooser returns the path that the dropped "a.pdf" also gets, so the desk must count 3
  // documents and not 4.
  const onCreate = await showScreen({ onChooseDocument: async () => "/home/a.pdf" });
  drop("a.pdf", "b.PDF", "c.docx");
  await button("Add documents").click();
  await seen("On the desk · 3 documents");
  // Comparing is not offered for three documents; it appears below, once "c.docx" is removed and
  // two are left.
  await expect.element(button("Compare these files")).not.toBeInTheDocument();
  await card("c.docx").click();
  await page.getByRole("region", { name: "Files" }).getByLabelText("Remove c.docx").click();
  await button("Compare these files").click();
  await expect.element(field()).toHaveFocus();
  // The "!" lands at the end of the filled-in request, which shows that the caret was placed after
  // the text.
  await userEvent.keyboard("!{Enter}");
  const request = "Compare these two files and cite the changes that affect their meaning.!";
  // The request has a single line, so title and request are equal. It carries no selection frame,
  // because the one selected document was removed.
  expect(onCreate.mock.calls).toEqual([
    [request, { documents: ["/home/a.pdf", "/home/b.PDF"] }, request, undefined, false],
  ]);
});

test("Enter is refused, each time anew, while the request is blank or a check runs", async () => {
  // Stays pending until the test rejects it, which keeps the screen in its checking state.
  const check = Promise.withResolvers<string[]>();
  const onCreate = await showScreen({
    initialDocument: "/home/a.pdf",
    onDropDocuments: () => check.promise,
  });
  await field().fill(" ");
  await userEvent.keyboard("{Enter}");
  // Keeps the element and not just its text. A second refusal has to produce a new alert element,
  // since one that stays unchanged would not be announced again.
  const first = page.getByRole("alert").element();
  expect(first.textContent).toBe("Nothing to start yet — describe the task in the box first.");
  await userEvent.keyboard("{Enter}");
  expect(page.getByRole("alert").element()).not.toBe(first);
  await userEvent.keyboard("x");
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();

  // The field now holds an "x", so the running check is the only reason left to refuse.
  drop("folder");
  await expect.element(button("Start")).toBeDisabled();
  await userEvent.keyboard("{Enter}");
  await seen("Checking your documents…");
  // A failed check shows its own message, and neither press of Enter may have started a job.
  check.reject(new Error("That is a folder."));
  await seen("That is a folder.");
  expect(onCreate).not.toHaveBeenCalled();
});

test("the sample brings its question, which goes when other documents replace the sample", async () => {
  // Fails on the first call and succeeds on later ones, which covers the retry.
  const onPrepareSample = vi.fn().mockRejectedValueOnce(new Error()).mockResolvedValue(undefined);
  const onCreate = await showScreen({ onPrepareSample });
  await button("Try it with a sample agreement").click();
  await seen("Could not open the sample agreement.");
  await button("Retry sample agreement").click();
  await expect
    .element(page.getByRole("textbox", { name: "Question" }))
    .toHaveValue(SAMPLE_QUESTION);
  await userEvent.keyboard("{Enter}");
  // The second argument of onCreate is the workspace, here the sample and not a list of paths.
  expect(onCreate.mock.calls[0]?.[1]).toEqual({ sampleAgreement: true });

  // Clearing the desk discards the edited text, so staging the sample again brings back the
  // original question.
  await field().fill("Edited");
  await button("Clear the desk").click();
  await expect.element(button("Try it with a sample agreement")).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  await expect.element(field()).toHaveValue(SAMPLE_QUESTION);
  // The caret stands behind the last character, ready for more typing.
  expect(field().element()).toHaveProperty("selectionStart", SAMPLE_QUESTION.length);
  // Typing a letter and deleting it leaves the text equal to the sample's question. It must still
  // count as such and go when another document replaces the sample.
  await userEvent.keyboard("x{Backspace}");
  await expect.element(field()).toHaveValue(SAMPLE_QUESTION);
  drop("a.pdf");
  await seen("On the desk · 1 document");
  await expect.element(field()).toHaveValue("");
});

test("a sample that a drop has overtaken never becomes ready", async () => {
  const staging = Promise.withResolvers<void>();
  await showScreen({ onPrepareSample: () => staging.promise });
  await button("Try it with a sample agreement").click();
  await seen("Opening sample…");
  drop("a.pdf");
  await seen("On the desk · 1 document");
  // The sample finishes only after the drop has taken its place, so its question must not appear
  // in the field.
  staging.resolve();
  await card("a.pdf").click();
  await expect.element(field()).toHaveValue("");
});

test("documents that were still being checked don't join a folder chosen meanwhile", async () => {
  // One promise holds the folder chooser open, the other the check of the dropped file. The folder
  // is settled first, so the checked document arrives at a desk that already is a folder.
  const [chooser, check] = [Promise.withResolvers<string>(), Promise.withResolvers<string[]>()];
  await showScreen({ onBrowse: () => chooser.promise, onDropDocuments: () => check.promise });
  await button("Open a folder").click();
  drop("c.pdf");
  chooser.resolve("/work");
  await expect.element(card("a.pdf")).toBeVisible();
  check.resolve(["/home/c.pdf"]);
  // The late document is refused with the same message as a drop on an open folder, and the
  // folder's cards stay.
  await seen(/^This task works in the folder/);
  await expect.element(card("a.pdf")).toBeVisible();
});

test("a PDF is previewed and goes with the start; another file opens outside", async () => {
  // The first preview fails and the following ones succeed, so one test covers both outcomes.
  const mount = vi
    .fn()
    .mockRejectedValueOnce(new Error("It is damaged."))
    .mockResolvedValue(undefined);
  const onOpenDocument = vi.fn();
  const preview = { mount, release: vi.fn(), bounds: vi.fn() };
  const onCreate = await showScreen({ preview, onOpenDocument });
  await button("Open a folder").click();
  // A file that is not a PDF goes to onOpenDocument with its full path, built from the folder and
  // the name.
  await card("notes.md").dblClick();
  expect(onOpenDocument.mock.calls).toEqual([["/work/notes.md"]]);
  await card("b.PDF").dblClick();
  await seen("It is damaged.");
  await button("Close b.PDF").click();
  await card("a.pdf").dblClick();
  await seen("Preview of a.pdf, read-only");
  // Polled, because the text can be visible before the preview is mounted. The last call is read,
  // as the first one belongs to "b.PDF".
  await expect
    .poll(() => mount.mock.lastCall)
    .toEqual([0, "/work/a.pdf", "/work/a.pdf", expect.any(Function)]);
  await field().fill("Read it");
  await button("Start").click();
  // The sixth argument is the path of the PDF open at the start. The calls without a preview in
  // the tests above have only five.
  expect(onCreate.mock.calls[0]?.[5]).toBe("/work/a.pdf");
});

test("a recent desk shows its count, and one that can't be listed says so", async () => {
  await showScreen({
    recentFolders: ["/work", "/gone"].map((path) => ({ path, lastUsedAt: Date.now() })),
    // Lists one folder and fails for the other. The failure shows as "Unavailable" in place of the
    // count, with its message in the tooltip, and leaves the other desk usable.
    onDeskListing: async (folder) => {
      if (folder === "/gone") throw new Error("It is gone.");
      return listingOf("a.pdf");
    },
  });
  await expect
    .element(button("Open desk work, 1 file · today"))
    .toHaveTextContent("work 1 file · today");
  await expect
    .element(page.getByTitle("It is gone."))
    .toHaveTextContent("gone Unavailable · today");
  await button("Open desk work, 1 file · today").click();
  await expect.element(card("a.pdf")).toBeVisible();
});

test("without thumbnails the screen is a plain composer, which starts a job on nothing", async () => {
  // An explicit undefined overrides the helper's default, which removes the thumbnails and with
  // them the desk.
  const onCreate = await showScreen({ onThumbnail: undefined });
  await page.getByPlaceholder("What do you need help with?").fill("Draft a letter");
  await userEvent.keyboard("{Enter}");
  drop("a.pdf");
  await seen("Attached a.pdf");
  await userEvent.keyboard("{Enter}");
  // Without a document the workspace is marked as empty; after the drop it lists the attached
  // path.
  expect(onCreate.mock.calls.map(([, workspace]) => workspace)).toEqual([
    { empty: true },
    { documents: ["/home/a.pdf"] },
  ]);
});

/**
 * The file is named after the title, so sessions with different titles have different files and
 * the picker's row keys stay distinct. A non-null importedAs is the id of the job that an earlier
 * import made.
 */
function session(title: string | null, importedAs: string | null = null): ExternalSession {
  const file = { file: `/${title}.jsonl`, sessionId: null, version: null, sizeBytes: 1500 };
  return { ...file, source: "codex", title, importedAs, workdir: "/work", lastActivityAt: 0 };
}

const CATALOG: ExternalSessionCatalog = {
  sessions: [session(null), session("Lease", "job-1")],
  hiddenMissingWorkspace: 3,
  unreadable: [{ source: "codex", file: "/cut.jsonl", reason: "It is truncated." }],
};

test("the picker shows the catalogue of its tab only, and keeps the projection across tabs", async () => {
  // Holds back the answer for the tab that is open first, so that it arrives after the switch to
  // Codex.
  const slow = Promise.withResolvers<ExternalSessionCatalog>();
  const onImportExternalSession = vi.fn(async () => {});
  await showScreen({
    onListExternalSessions: async (source) => (source === "codex" ? CATALOG : slow.promise),
    onImportExternalSession,
  });
  await button("Continue a session from another tool").click();
  await seen("Looking for Claude Code conversations…");
  await button("Summary").click();
  await page.getByRole("tab", { name: "Codex" }).click();
  // This late answer has no sessions. If it replaced the Codex catalogue, the untitled row pressed
  // below would be gone.
  slow.resolve({ ...CATALOG, sessions: [] });
  await seen("Could not read /cut.jsonl — It is truncated.");
  await seen("3 hidden — their folder no longer exists");
  expect(await accessibilityViolations()).toEqual([]);
  await button(/^Untitled conversation/).click();
  // "Summary" was chosen on the first tab and still applies on the second. The session was never
  // imported, so no duplicate has to be allowed.
  expect(onImportExternalSession.mock.calls).toEqual([[CATALOG.sessions[0], "narrated", false]]);
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
});

test("an import locks the picker, and its failure outlasts it", async () => {
  // Keeps the import running until the test rejects it, so the locked state can be observed.
  const importing = Promise.withResolvers<void>();
  const onImportExternalSession = vi.fn(() => importing.promise);
  const onOpenImportedClaudeCodeSession = vi.fn(() => Promise.reject(new Error("It is gone.")));
  await showScreen({
    onListExternalSessions: async () => CATALOG,
    onImportExternalSession,
    onOpenImportedClaudeCodeSession,
  });
  await button("Continue a session from another tool").click();
  // This session was imported before, so pressing its row opens the existing job and starts no
  // import.
  await button(/^Lease/).click();
  await seen("It is gone.");
  expect(onOpenImportedClaudeCodeSession.mock.calls).toEqual([["job-1"]]);
  // Asking for a second copy is what sets the duplicate flag, the final true in the expected call.
  await button("Import again").click();
  // Has no effect during the import: the status text is still there afterwards.
  await userEvent.keyboard("{Escape}");
  await seen("Importing…");
  expect(onImportExternalSession.mock.calls).toEqual([[CATALOG.sessions[1], "verbatim", true]]);
  importing.reject(new Error("Sign in first."));
  await seen("Something went wrong");
  // The failure has unlocked the picker, so Escape closes it now. The focus returns to the button
  // that opened it, and the message moves on to the screen behind.
  await userEvent.keyboard("{Escape}");
  await expect.element(button("Continue a session from another tool")).toHaveFocus();
  await expect.element(page.getByRole("alert")).toHaveTextContent("Sign in first.");
});
