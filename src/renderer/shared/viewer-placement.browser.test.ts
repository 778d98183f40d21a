import { expect, test } from "vitest";
import { freshWindow } from "../testing/fresh-window.ts";
import { setToastBox, setViewerBounds } from "./viewer-placement.ts";

const VIEW = { x: 300, y: 100, width: 600, height: 500 };

test.each([
  ["beside it", new DOMRect(0, 500, 284, 84), VIEW],
  ["over its bottom", new DOMRect(530, 500, 352, 84), { ...VIEW, height: 392 }],
  ["over its top", new DOMRect(530, 60, 352, 132), { ...VIEW, y: 200, height: 400 }],
])("a view keeps its larger part with toasts %s, and gets all back", (_, toasts, kept) => {
  const desktop = freshWindow();
  setViewerBounds(0, VIEW);
  setToastBox(toasts);
  expect(desktop.setViewerBounds).toHaveBeenLastCalledWith(0, kept);
  setToastBox(null);
  expect(desktop.setViewerBounds).toHaveBeenLastCalledWith(0, VIEW);
});
