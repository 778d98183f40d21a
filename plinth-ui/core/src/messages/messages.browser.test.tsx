/*
 * Renders `MessagesProvider` and `useMessageFormatter` in a real browser and checks the visible
 * text along with the issues that come out. `console.warn` is replaced around each test, because
 * it is where issues go when there is no callback; tests that expect none there check that it
 * stayed untouched.
 */
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import type { MessageIssue } from "./message-issues.ts";
import { MessagesProvider, useMessageFormatter } from "./messages.tsx";

let warn: MockInstance;
beforeEach(() => {
  warn = vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => warn.mockRestore());

/**
 * Shows one message as bare text, so that `textContent` can be compared directly.
 */
function Label({ id, defaultMessage }: { id: string; defaultMessage?: string }) {
  return useMessageFormatter().formatMessage({ id, defaultMessage });
}

test("without a provider a text is its default, and one without default is reported once", async () => {
  const { container } = await render(
    <>
      <Label id="plu.drawer.close" defaultMessage="Close" /> <Label id="shut" /> <Label id="shut" />
    </>,
  );
  expect(container.textContent).toBe("Close shut shut");
  // Two labels share the id `shut` and give one warning. The first label gives none, since its
  // default text covers it.
  expect(warn.mock.calls).toEqual([[expect.stringMatching(/^PLU 🌍: Translation not found/)]]);
});

test("a provider translates, and reports issues again in another language", async () => {
  const issues: string[] = [];
  // Notes the locale too, so that the test can tell which language each report came from.
  const onMessageIssue = ({ code, locale }: MessageIssue) => issues.push(`${code} ${locale}`);
  const inLocale = (locale: string) => (
    <MessagesProvider
      locale={locale}
      messages={{ de: { "plu.tag.remove": "Entfernen" }, fr: {} }}
      onMessageIssue={(issue) => onMessageIssue(issue)}
    >
      <Label id="plu.tag.remove" defaultMessage="Remove" />
    </MessagesProvider>
  );
  const { container, rerender } = await render(inLocale("de"));
  expect(container.textContent).toBe("Entfernen");
  // The first `fr` reports the missing text and the second stays quiet, although the provider gets
  // a new callback on every render. `de` has the translation, and returning to `fr` reports once
  // more, which makes two issues in all.
  for (const locale of ["fr", "fr", "de", "fr"]) await rerender(inLocale(locale));
  expect(container.textContent).toBe("Remove");
  expect(issues).toEqual(["missing-message fr", "missing-message fr"]);
  expect(warn).not.toHaveBeenCalled();
});

test("issues can be silenced, and a callback that throws does no harm", async () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const thrown = new Error("no");
  const { container } = await render(
    <>
      <MessagesProvider shouldLogMissingMessages={false}>
        <Label id="quiet" />
      </MessagesProvider>
      <MessagesProvider
        onMessageIssue={() => {
          throw thrown;
        }}
      >
        <Label id="loud" />
      </MessagesProvider>
    </>,
  );
  // Neither label has a default, so both show their ids, even where the callback throws.
  expect(container.textContent).toBe("quietloud");
  expect(warn).not.toHaveBeenCalled();
  // The thrown error is passed on to the console, so the developer can see what went wrong in the
  // callback.
  expect(error).toHaveBeenCalledExactlyOnceWith(
    expect.stringContaining("`onMessageIssue` threw"),
    thrown,
  );
  error.mockRestore();
});
