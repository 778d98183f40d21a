/*
 * Checks that a late message holds back those after it, and that a failed one is skipped.
 */
import { expect, test } from "vitest";
import { createMessageOrder } from "./message-order.ts";

test("messages keep their order while the content of one is on its way", async () => {
  const got: string[] = [];
  const accept = createMessageOrder((text: string) => got.push(text));
  const large = Promise.withResolvers<string>();
  accept("first");
  accept(large.promise);
  accept("third");
  accept(Promise.reject(new Error("lost")));
  accept("fifth");
  expect(got).toEqual(["first"]);
  large.resolve("second");
  await expect.poll(() => got).toEqual(["first", "second", "third", "fifth"]);
  // The last turn clears itself before it delivers "fifth", so this text is delivered at once.
  accept("sixth");
  expect(got.at(-1)).toBe("sixth");
});
