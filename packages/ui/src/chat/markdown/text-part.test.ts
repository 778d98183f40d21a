/*
 * Renders a huge list to a string and counts its items, to show that only part of it is drawn at
 * first.
 */
import { createElement } from "react";
import { renderToString } from "react-dom/server";
import { expect, test } from "vitest";
import { TextPart } from "./text-part.tsx";

// The closing paragraph makes the last stretch short, so the one before it must be drawn too.
test.each(["", "\nThe end."])("of 100,000 list items%j, those in sight are drawn first", (end) => {
  const text = "- One\n".repeat(100_000) + end;
  const drawn = renderToString(createElement(TextPart, { part: { kind: "text", text } }));
  const count = drawn.split("<li>").length - 1;
  expect(count).toBeGreaterThan(100);
  expect(count).toBeLessThan(900);
});
