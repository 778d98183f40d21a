/*
 * Checks the order in which ViewerViewport calls its host, in a real browser layout. The recorder
 * turns each callback into a line of text, and each met expectation empties the record, so a step
 * lists only the calls made since the one before.
 */
import { IpcError } from "@kyr/desktop-protocol/ipc-errors.ts";
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../testing/render-screen.tsx";
import { ViewerViewport } from "./viewer-viewport.tsx";

/** Records what a slot is asked for. Each test has a slot of its own, whose last size is remembered. */
function recordSlot(slot: number) {
  const calls: string[] = [];
  // Keeps the reject function of each mount in call order; the promises never resolve, so a
  // document stays loading until a test fails it.
  const failures: ((error: Error) => void)[] = [];
  const viewport = (mountKey: string, width: number, collapsed = false) => (
    <div id="scroller" style={{ height: 200, overflow: "auto" }}>
      <div hidden={collapsed} style={{ width, height: 100, marginBottom: 500 }}>
        <ViewerViewport
          key={mountKey}
          {...{ slot, mountKey, collapsed }}
          docPath="a.pdf"
          onMount={(mount) => {
            calls.push(`mount ${mount.mountKey}`);
            return new Promise((_, reject) => failures.push(reject));
          }}
          onRelease={() => calls.push("release")}
          onBounds={(_, rect) =>
            calls.push(rect ? `${rect.width}×${rect.height} at ${rect.y}` : "hide")
          }
        />
      </div>
    </div>
  );
  const expectCalls = async (...expected: string[]) => {
    await expect.poll(() => calls).toEqual(expected);
    // Empties the array in place, because the callbacks and the poll share it.
    calls.length = 0;
  };
  return { viewport, failures, expectCalls };
}

test("a document mounts once it has room, follows scrolling, and leaves before the next comes", async () => {
  const { viewport, failures, expectCalls } = recordSlot(0);
  // With a width of 0 the bounds are reported but nothing mounts.
  const { rerender } = await render(viewport("a", 0));
  await expectCalls("0×100 at 0");
  await rerender(viewport("a", 300));
  await expectCalls("300×100 at 0", "mount a");
  document.getElementById("scroller")!.scrollTop = 20;
  await expectCalls("300×100 at -20");
  await rerender(viewport("b", 300));
  await expectCalls("hide", "release", "300×100 at -20", "mount b");
  await expect.element(page.getByText("Loading document…")).toBeVisible();
  // Index 0 belongs to document a, which has left, so its late failure is ignored; the alert names
  // 1.pdf, the failure of document b.
  for (const [index, fail] of failures.entries()) {
    fail(new IpcError({ code: "not-found", message: "ENOENT", path: `${index}.pdf` }));
  }
  await expect
    .element(page.getByRole("alert"))
    .toMatchTextContent("That file is not in this workspace.Nothing is at this path (1.pdf).");
  await expectCalls("hide", "release");
  await page.getByRole("button", { name: "Retry" }).click();
  await expectCalls("300×100 at -20", "mount b");
});

test("in a collapsed canvas a document mounts at the slot's last size, or at a usual one", async () => {
  const { viewport, expectCalls } = recordSlot(1);
  const { rerender } = await render(viewport("a", 300, true));
  await expectCalls("800×600 at 0", "mount a");
  await rerender(viewport("a", 300));
  await expectCalls("300×100 at 0");
  // The slot remembers 300×100 from the step before, so b does not fall back to 800×600.
  await rerender(viewport("b", 300, true));
  await expectCalls("hide", "release", "300×100 at 0", "mount b");
});
