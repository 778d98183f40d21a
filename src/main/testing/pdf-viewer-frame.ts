import { eventually } from "@kyr/test-kit/eventually.ts";
import type { Frame } from "playwright-core";
import { expect } from "vitest";
import type { Person } from "./person.ts";
import { shownFrames } from "./shown-frames.ts";

/** The content frame of the PDF viewer that shows a page. */
export function pdfViewer({ app }: Pick<Person, "app">): Promise<Frame> {
  return eventually(async () => {
    const frames = await shownFrames(app.window);
    const frame = frames.findLast((each) => each.parentFrame()?.url().includes("viewer="));
    expect(await frame?.locator(":is(.textLayer, .xfaLayer) span").count()).toBeGreaterThan(0);
    return frame!;
  });
}
