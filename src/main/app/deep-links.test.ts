/*
 * Checks which links the app accepts, and that only the exact billing address also announces the
 * purchase and re-reads the balance.
 */
import { expect, test } from "vitest";
import { handleTessaryLink } from "./deep-links.ts";

test.each([
  ["tessary://billing/complete", true, ["show", "billing-completed", "refresh"]],
  ["tessary://billing/complete/", true, ["show"]],
  ["tessary://billing/complete?x=1", true, ["show"]],
  ["tessary:anything", true, ["show"]],
  ["https://tessary.example", false, []],
])("%s", async (url, handled, expected) => {
  const steps: string[] = [];
  const warnings: string[] = [];
  const result = handleTessaryLink(url, {
    showWindow: () => steps.push("show"),
    broadcast: (event) => steps.push(event.type),
    refreshAccount: async () => {
      steps.push("refresh");
      // Fails on purpose: the link must still count as handled, and the failure must end as a
      // warning.
      throw new Error("offline");
    },
    warn: (line) => warnings.push(line),
  });
  expect([result, steps]).toEqual([handled, expected]);
  // The handler does not wait for the refresh, so its warning is written one microtask later.
  await Promise.resolve();
  const refreshed = expected.includes("refresh");
  expect(warnings).toEqual(
    refreshed ? ["[main] balance re-read after a purchase failed: offline"] : [],
  );
});
