import { expect, test } from "vitest";
import { freshWindow } from "../testing/fresh-window.ts";
import { setToastBox, setViewerBounds } from "./viewer-placement.ts";

const VIEW = { x: 300, y: 100, width: 600, height: 500 };

test("a view stays where it is while toasts are shown, and is open only where they are", () => {
  const desktop = freshWindow();
  setViewerBounds(0, VIEW);
  setToastBox(new DOMRect(530, 500, 352, 84));
  setToastBox(new DOMRect(530, 500, 352, 84));
  setToastBox(null);
  expect(desktop.setViewerBounds.mock.calls).toEqual([[0, VIEW]]);
  const opening = { x: 530, y: 500, width: 352, height: 84 };
  expect(desktop.setViewerOpening.mock.calls).toEqual([[opening], [null]]);
});
