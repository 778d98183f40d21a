/*
 * Checks which entries the attribute helpers drop, how an option is filled up with defaults, and
 * how paths shorten to keys.
 */
import { expect, test } from "vitest";
import {
  compactAttributes,
  keyByBaseName,
  moduleBaseName,
  resolveOptionWithDefaults,
} from "./attributes.ts";

test("a state that is off leaves no attribute", () => {
  // The empty string and null go as well as false, so only the true entry is left.
  const attributes = {
    "data-disabled": false,
    "data-focused": true,
    "data-block-id": "",
    id: null,
  };
  expect(compactAttributes(attributes)).toEqual({ "data-focused": true });
});

test.each<[boolean | { delay?: number; side?: string } | undefined, object | undefined]>([
  [true, { delay: 1, side: "top" }],
  [false, undefined],
  [undefined, { delay: 1, side: "top" }],
  [{ delay: 0 }, { delay: 0, side: "top" }],
  [
    { delay: 0, side: undefined },
    { delay: 0, side: "top" },
  ],
])("the option %j with its defaults is %j", (option, resolved) => {
  expect(resolveOptionWithDefaults(option, { delay: 1, side: "top" })).toEqual(resolved);
});

// Paths with the same base name collide and the later one wins: 2 from y/a.ts replaces 1 from
// x/a.ts.
test("base names end at the first dot", () => {
  expect(["icons/a.b.svg", "a", "icons/.hidden"].map(moduleBaseName)).toEqual(["a", "a", ""]);
  expect(keyByBaseName({ "x/a.ts": 1, "y/a.ts": 2, "y/b.ts": 3 })).toEqual({ a: 2, b: 3 });
});
