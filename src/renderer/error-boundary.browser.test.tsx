/*
 * Renders the app without its provider, so that it throws while rendering, and checks what the
 * boundary shows and reports.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { App } from "./app.tsx";
import { ErrorBoundary } from "./error-boundary.tsx";

test("a page without a desktop client ends in the fallback for good, and is reported once", async () => {
  // React logs caught errors to the console too, which would clutter the test's output.
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const onError = vi.fn();
  const { rerender } = await render(
    <ErrorBoundary onError={onError}>
      <App />
    </ErrorBoundary>,
  );
  // Children that would render well don't bring the page back, because nothing resets the failed
  // state.
  await rerender(<ErrorBoundary onError={onError}>All is well</ErrorBoundary>);
  await expect
    .element(page.getByRole("alert"))
    .toMatchTextContent("Tessary hit an unexpected error.");
  expect(onError).toHaveBeenCalledExactlyOnceWith(
    new Error("useIpc() must be called within an <IpcProvider>"),
    expect.stringContaining("App"),
  );
});
