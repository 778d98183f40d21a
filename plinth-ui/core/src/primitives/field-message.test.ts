/*
 * Checks that an error goes before a warning and a warning before a description, and that an empty
 * string counts as no message, so the next one is shown.
 */
import { expect, test } from "vitest";
import { selectFieldMessage, shownDescription } from "./field-message.ts";

test.each([
  [{ errorMessage: "e", warningMessage: "w", description: "d" }, "errorMessage", undefined],
  [{ errorMessage: "", warningMessage: "w", description: "d" }, "warningMessage", undefined],
  [{ description: "d" }, "description", "d"],
  [{ description: "" }, undefined, undefined],
])("of %j a field shows its %s", (props, shown, description) => {
  expect(selectFieldMessage(props)).toBe(shown);
  expect(shownDescription(props)).toBe(description);
});
