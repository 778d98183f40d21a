/*
 * Runs the version toolbar in a real browser, with made-up histories and spies in place of the
 * application. `showToolbar` renders it inside a small stateful parent, and returns the spies with
 * an `update` that renders it again with other props. The tests find elements by role and name, so
 * they also depend on the accessible names. They cover the label for the shown revision, the
 * picker, the restore question and failures of listing or restoring.
 */
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { accessibilityViolations, renderScreen } from "../testing/render-screen.tsx";
import { formatSize } from "./version-listing.ts";
import { VersionToolbar, type VersionToolbarProps } from "./version-toolbar.tsx";

/**
 * Makes revisions 1 to `count`, the oldest first, so the picker has to reverse them. The last is
 * current. Revision 2 has 3072 bytes and a hash of 64 twos.
 */
const history = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    version: index + 1,
    hash: String(index + 1).repeat(64),
    size: 1536 * (index + 1),
    isCurrent: index === count - 1,
  }));

/** Shows the version that is chosen, as the panel does. */
function Toolbar(props: VersionToolbarProps) {
  // Takes the prop only as its first value: an `update` with another `version` would not change
  // what is shown.
  const [version, setVersion] = useState(props.version);
  const select = (chosen: number | undefined) => {
    props.onSelectVersion(chosen);
    setVersion(chosen);
  };
  return <VersionToolbar {...props} version={version} onSelectVersion={select} />;
}

async function showToolbar(given: Partial<VersionToolbarProps> = {}) {
  const events = { onError: vi.fn(), onPickerOpenChange: vi.fn(), onSelectVersion: vi.fn() };
  // Later spreads win: the defaults give way to the spies, then to the test's own props, then to
  // those of one update. Updates don't add up, as each starts again from `given`.
  const toolbar = (changed: Partial<VersionToolbarProps>) => (
    <Toolbar
      mount={{ known: true, version: 5 }}
      listVersions={async () => history(5)}
      restoreVersion={async () => ({})}
      refreshToken={0}
      {...{ ...events, ...given, ...changed }}
    />
  );
  const { rerender } = await renderScreen(toolbar({}));
  return { ...events, update: (props: Partial<VersionToolbarProps>) => rerender(toolbar(props)) };
}

const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * The match is loose because an option's name also holds its badges, size and hash. "Revision 1"
 * would match revision 10 too, so histories here stay short.
 */
const option = (version: number) =>
  page.getByRole("menuitemradio", { name: `Revision ${version}`, exact: false });
const question = () => page.getByRole("alertdialog");

test("sizes are written in the fitting unit", () => {
  // 1023 is the last size written in bytes, and 1536 / 1024 gives 1.5.
  expect([1023, 1536, 3 * 1024 ** 2].map(formatSize)).toEqual(["1023 B", "1.5 KB", "3.0 MB"]);
});

test("a viewer opened from an earlier revision may not show the newest version", async () => {
  // The mounted revision 4 is below the current 5 in the list, so the label names it instead of
  // saying "Current".
  const { onSelectVersion } = await showToolbar({ mount: { known: true, version: 4 } });
  await expect.element(button("Revision 4")).toBeVisible();
  await button("Show newest version").click();
  expect(onSelectVersion.mock.calls).toEqual([[undefined]]);
});

test("nothing is said about the version of a document that is still opening", async () => {
  const { update } = await showToolbar({ mount: { known: false } });
  // This label appears only once the list is there, since "Loading…" comes before it. The empty
  // status is therefore not just that of a toolbar still loading.
  await expect.element(button("Version history")).toBeEnabled();
  await expect.element(page.getByRole("status")).toBeEmptyDOMElement();
  await update({ mount: { known: true, version: 5 } });
  await expect.element(button("Current")).toBeEnabled();
});

test("a save brings no doubt whether the newest version is shown, while the list is made anew", async () => {
  const { update } = await showToolbar();
  await expect.element(button("Current")).toBeEnabled();
  // The refresh token stays the same, so the list still ends at 5. A mounted 6 is not below that,
  // and counts as current.
  await update({ mount: { known: true, version: 6 } });
  await expect.element(button("Current")).toBeEnabled();
  await expect.element(page.getByRole("status")).toBeEmptyDOMElement();
});

test("a damaged file without a history says so, and offers none", async () => {
  // An empty list is a successful answer, not an error, yet it gets the same label as a failed
  // one.
  await showToolbar({ mount: { known: false }, listVersions: async () => [] });
  await expect.element(button("History unavailable")).toBeDisabled();
  await expect.element(page.getByRole("status")).toBeEmptyDOMElement();
});

test("the picker lists the revisions, and chooses the current one as the file", async () => {
  const { onSelectVersion, onPickerOpenChange } = await showToolbar();
  await button("Current").click();
  // Revision 5 comes first though it was listed last. It has 5 × 1536 = 7680 bytes, which is 7.5
  // KB, and the first eight digits of its hash follow.
  await expect
    .element(page.getByRole("menuitemradio").first())
    .toMatchTextContent("Revision 5CurrentOn screen7.5 KB · 55555555");
  const warning = page.getByText("Earlier revisions stay in the file, also when you send it.");
  await expect.element(warning).toBeVisible();
  expect(await accessibilityViolations()).toEqual([]);
  await option(5).click();
  // Waits until the menu has closed, so that the next click on the button opens it anew.
  await expect.element(option(5)).not.toBeInTheDocument();
  await button("Current").click();
  await option(2).click();
  await expect.element(page.getByText("Read-only — historical version")).toBeVisible();
  // Revision 5 is the current one and so arrives as undefined, while 2 keeps its number.
  expect(onSelectVersion.mock.calls).toEqual([[undefined], [2]]);
  expect(onPickerOpenChange.mock.calls.flat()).toEqual([true, false, true, false]);
});

test("a restore is confirmed, can't be left while it runs, and returns to the file", async () => {
  // Settled by hand further down, so that the dialog can be examined while the restore is still
  // running.
  const restored = Promise.withResolvers<{ agentNoticeError: string }>();
  const restoreVersion = vi.fn(() => restored.promise);
  const { onSelectVersion } = await showToolbar({ version: 2, restoreVersion });
  await button("Restore this version").click();
  await expect
    .element(question())
    .toMatchTextContent("Cut back to revision 2?Revisions 3–5 will be");
  expect(await accessibilityViolations()).toEqual([]);
  await userEvent.keyboard("{Escape}");
  await expect.element(question()).not.toBeInTheDocument();
  // Escape has to give the focus back to the button, because the Enter that follows opens the
  // question again from there.
  await expect.element(button("Restore this version")).toHaveFocus();

  await userEvent.keyboard("{Enter}");
  await expect.element(button("Restore")).toHaveFocus();
  // Enter starts the restore and Escape then tries to leave it. The disabled Cancel button shows
  // that the question is still open.
  await userEvent.keyboard("{Enter}{Escape}");
  await expect.element(button("Cancel")).toBeDisabled();
  // The restore itself has succeeded here, and only telling the agent failed. The toolbar reports
  // that, and still returns to the file.
  restored.resolve({ agentNoticeError: "no session" });
  await expect.element(page.getByRole("alert")).toMatchTextContent("was not told (no session).");
  await expect.element(button("Current")).toHaveFocus();
  // The revision goes out with its hash and 5, which in this history is both the number of
  // revisions and the number of the newest.
  expect(restoreVersion.mock.calls).toEqual([[2, "2".repeat(64), 5]]);
  expect(onSelectVersion.mock.calls).toEqual([[undefined]]);
});

test("a refused restore goes to the error line, and a file change withdraws the question", async () => {
  const restoreVersion = () => Promise.reject(new Error("now has 6 revision(s)"));
  const { onError, onSelectVersion, update } = await showToolbar({ version: 2, restoreVersion });
  await button("Restore this version").click();
  await button("Restore").click();
  // Polls because the rejection arrives later than the click. The first call carries no message,
  // the second that of the error.
  await expect.poll(() => onError.mock.calls).toEqual([[undefined], ["now has 6 revision(s)"]]);
  await button("Restore this version").click();
  await expect.element(question()).toBeVisible();
  await update({ refreshToken: 1 });
  await expect.element(question()).not.toBeInTheDocument();
  // Neither the refusal nor the withdrawn question may move the view away from revision 2.
  expect(onSelectVersion).not.toHaveBeenCalled();
});

test("a failed listing can be tried again", async () => {
  const { update } = await showToolbar({ listVersions: () => Promise.reject(new Error("gone")) });
  await expect.element(button("History unavailable")).toBeDisabled();
  await expect.element(page.getByRole("alert")).toMatchTextContent("gone");
  // Exchanging the function does not list again by itself; the click on Retry does, and uses the
  // new one.
  await update({ listVersions: async () => history(5) });
  await button("Retry").click();
  await expect.element(button("Current")).toBeEnabled();
});
