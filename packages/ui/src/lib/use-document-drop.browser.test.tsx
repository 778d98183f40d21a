/*
 * Drives `useDocumentDrop` with drag events dispatched on a rendered zone and on the child inside
 * it. `transferOf` builds what is dragged, and `drag` sends one event and reports whether a
 * handler prevented its default, which is how a zone accepts a drag. The hook's `over` is read
 * back from the `data-over` attribute.
 */
import { act } from "react";
import { expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import { useDocumentDrop } from "./use-document-drop.ts";

function Zone({ onFiles }: { onFiles?: (files: File[]) => void }) {
  const { over, dropZoneProps } = useDocumentDrop(onFiles);
  return (
    <div data-over={over} {...dropZoneProps}>
      <span />
    </div>
  );
}

async function zoneWith(onFiles?: (files: File[]) => void) {
  const { container } = await render(<Zone onFiles={onFiles} />);
  const zone = container.querySelector("div")!;
  return { zone, child: zone.querySelector("span")!, isOver: () => zone.dataset.over === "true" };
}

function transferOf(...items: (File | string)[]): DataTransfer {
  const transfer = new DataTransfer();
  for (const item of items) {
    if (typeof item === "string") transfer.items.add(item, "text/plain");
    else transfer.items.add(item);
  }
  return transfer;
}

/** Returns whether the zone accepted the event. */
function drag(target: Element, type: string, dataTransfer: DataTransfer): boolean {
  // React listens at the root, so the event must bubble to reach the handlers, and
  // `defaultPrevented` would stay false if it were not cancelable.
  const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true });
  // React's `act` warns unless this flag is set. It applies the state updates before it returns,
  // so `isOver` can be read right after a drag.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  act(() => void target.dispatchEvent(event));
  vi.unstubAllGlobals();
  return event.defaultPrevented;
}

/**
 * Out of alphabetical order, so that a sorted list would fail the test of the drop.
 */
const FILES = [new File([], "b.pdf"), new File([], "a.pdf")];

test("a drag stays over the zone across its children, also after a stray leave", async () => {
  const { zone, child, isOver } = await zoneWith(() => {});
  const files = transferOf(...FILES);
  // This leave must keep the count at 0 rather than -1. The two enters then make 2, the zone's
  // leave 1, and only the child's leave brings it back to 0.
  drag(zone, "dragleave", files);
  drag(zone, "dragenter", files);
  drag(child, "dragenter", files);
  drag(zone, "dragleave", files);
  expect(isOver()).toBe(true);
  drag(child, "dragleave", files);
  expect(isOver()).toBe(false);
});

test("files dropped together arrive in one call, in their order", async () => {
  const onFiles = vi.fn<(files: File[]) => void>();
  const { zone, isOver } = await zoneWith(onFiles);
  const files = transferOf(...FILES);
  const accepted = ["dragenter", "dragover", "drop"].map((type) => drag(zone, type, files));
  expect(accepted).toEqual([true, true, true]);
  expect(onFiles.mock.calls.map(([list]) => list.map(({ name }) => name))).toEqual([
    ["b.pdf", "a.pdf"],
  ]);
  expect(isOver()).toBe(false);
});

test.each([
  ["a drag of text", () => {}, transferOf("words")],
  ["a zone without a listener", undefined, transferOf(...FILES)],
])("%s is left alone", async (_name, onFiles, transfer) => {
  const { zone, isOver } = await zoneWith(onFiles);
  expect(drag(zone, "dragenter", transfer)).toBe(false);
  expect(isOver()).toBe(false);
  expect(drag(zone, "drop", transfer)).toBe(false);
});
