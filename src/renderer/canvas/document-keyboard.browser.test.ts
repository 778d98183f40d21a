import { expect, test, vi } from "vitest";
import { CANVAS_PANE_ID, enterDocument, untilTyped } from "./document-keyboard.ts";

test("each document that somebody has typed for has its own time to take that", async () => {
  vi.useFakeTimers();
  const pane = document.body.appendChild(document.createElement("section"));
  pane.id = CANVAS_PANE_ID;
  for (let documents = 2; documents > 0; documents--) {
    void enterDocument(new Promise(() => {}));
    // As the shell notes what is typed.
    pane.setAttribute("data-kept-keys", pane.getAttribute("data-holds-keys")!);
  }
  const proceed = vi.fn<() => void>();
  void untilTyped("all").then(proceed);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(proceed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(proceed).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
