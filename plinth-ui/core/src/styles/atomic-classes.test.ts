/*
 * Pins down how style props turn into class names, without a stylesheet: expansion of shorthands,
 * choice of devices, the three layers and the errors. Class names are compared with each other and
 * never spelled out, so renumbering the values doesn't break a test.
 */
import { expect, test } from "vitest";
import { type AtomicStyleProps, atomicClasses } from "./atomic-classes.ts";

/** As many classes, in the same order, is all that the names have to say. */
const same = (a: AtomicStyleProps, b: AtomicStyleProps) =>
  expect(atomicClasses(a).split(" ").sort()).toEqual(atomicClasses(b).split(" ").sort());

test("a shorthand sets its sides, and the more specific name wins", () => {
  same({ paddingX: "md" }, { paddingInlineStart: "md", paddingInlineEnd: "md" });
  same(
    { paddingX: "md", paddingInlineStart: "lg" },
    { paddingInlineStart: "lg", paddingInlineEnd: "md" },
  );
  // The order of the shorthand table decides, not that of the props: padding stands after
  // paddingLeft there and overwrites it.
  same({ paddingLeft: "lg", padding: "sm" }, { padding: "sm" });
  // A null counts as not given, so it must not erase the side that padding has set.
  same({ padding: "sm", paddingInlineStart: null }, { padding: "sm" });
  same(
    { borderRadius: "sm", borderLeftRadius: "lg" },
    { borderLeftRadius: "lg", borderRightRadius: "sm" },
  );
});

test("a value may differ between devices", () => {
  const [mobile, tablet, desktop] = atomicClasses({ gap: "md" }).split(" ");
  expect(new Set([mobile, tablet, desktop]).size).toBe(3);
  expect(atomicClasses({ gap: { tablet: "md" } })).toBe(tablet);
  expect(atomicClasses({ gap: ["md", null, "md"] })).toBe(`${mobile} ${desktop}`);
  // Unset entries are dropped before their position is looked up, so a fourth null passes, while a
  // fourth value is refused below.
  expect(atomicClasses({ gap: ["md", null, null, null] as never })).toBe(mobile);
});

test("numbers are read as their text, and nothing given gives no class", () => {
  expect(atomicClasses({ outlineOffset: -2 })).toBe(atomicClasses({ outlineOffset: "-2" }));
  expect(atomicClasses({})).toBe("");
  expect(atomicClasses({ gap: undefined })).toBe("");
});

test("the three sets have the same looks under names of their own", () => {
  expect(atomicClasses.base).toBe(atomicClasses);
  // 48 properties and 20 shorthands; adding either changes this number.
  expect(atomicClasses.properties.size).toBe(68);
  const sets = [atomicClasses, atomicClasses.variants, atomicClasses.compoundVariants];
  const names = sets.map((set) => set({ padding: "md" }).split(" "));
  // Four sides on three devices make 12 names in each set, and no name may occur in two sets,
  // hence 36.
  expect(names.map((list) => list.length)).toEqual([12, 12, 12]);
  expect(new Set(names.flat()).size).toBe(36);
});

// An inherited name such as toString must not pass as a property. A list is refused for transition
// and inset even with a single entry, as they don't differ between devices.
test.each<[object, RegExp]>([
  [{ paddin: "md" }, /paddin/],
  [{ toString: "md" }, /toString/],
  [{ backgroundColor: "text.primary" }, /text\.primary.*backgroundColor.*support/],
  [{ color: "transparent" }, /transparent/],
  [{ gap: ["xs", "sm", "md", "lg"] }, /gap.*mobile, tablet, desktop/],
  [{ gap: { watch: "md" } }, /watch.*mobile, tablet, desktop/],
  [{ transition: ["transition.medium"] }, /transition/],
  [{ inset: ["0"] }, /inset/],
])("refuses %j", (props, message) => {
  expect(() => atomicClasses(props)).toThrow(message);
  expect(() => atomicClasses.variants(props)).toThrow(message);
});
