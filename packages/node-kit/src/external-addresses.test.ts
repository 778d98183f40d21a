/*
 * Checks which link targets become addresses for another program, and how these are spelt.
 */
import { expect, test } from "vitest";
import { externalAddressOf } from "./external-addresses.ts";

test.each([
  ["https://a.example", "https://a.example"],
  ["//a.example", "https://a.example"],
  ["http://a.example/the list.pdf", "http://a.example/the%20list.pdf"],
  ["mailto:ada@a.example?subject=Rent", "mailto:ada@a.example?subject=Rent"],
  ['mailto:"ada\\b"@a.example', "mailto:%22ada%5Cb%22@a.example"],
  ["https://münchen.example/ü", "https://xn--mnchen-3ya.example/%C3%BC"],
  ["https://", undefined],
  ["javascript:alert(1)", undefined],
  ["file:///etc/passwd", undefined],
  ["notes/a.md", undefined],
])("the address of %s is %s", (target, address) => {
  expect(externalAddressOf(target)).toBe(address);
});
