import { expect, test, vi } from "vitest";
import { createStore, derive, watch } from "./store.ts";

test("a listener never sees a derived value that lags behind one of its sources", () => {
  const count = createStore(1);
  const doubled = derive([count], (n) => n * 2);
  const both = derive([count, doubled], (n, twice) => `${n} ${twice}`);
  const seen: string[] = [];
  const stop = watch(both, (value) => seen.push(value));
  count.set(2);
  stop();
  count.set(3);
  expect([seen, both.get()]).toEqual([["1 2", "2 4"], "3 6"]);
});

test("an equal result keeps its identity and notifies no listener", () => {
  const text = createStore("a b");
  const words = derive(
    [text],
    (all) => all.split(" "),
    (a, b) => a.length === b.length,
  );
  const [first, listener] = [words.get(), vi.fn()];
  words.subscribe(listener);
  text.set("a c");
  expect(words.get()).toBe(first);
  text.set("a c d");
  expect(listener).toHaveBeenCalledOnce();
});
