/*
 * Checks that a render failure ends in a visible alert. The test supplies only the #root element,
 * without which renderPage would throw before mounting anything.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { App } from "./app.tsx";
import { renderPage } from "./render-page.tsx";

test("a page whose bridge has failed says so in place of staying blank", async () => {
  // The expected failure would otherwise fill the test output with logged errors.
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const root = document.body.appendChild(document.createElement("div"));
  root.id = "root";
  renderPage(App, { transparent: false });
  await expect
    .element(page.getByRole("alert"))
    .toMatchTextContent("Tessary hit an unexpected error.");
});
