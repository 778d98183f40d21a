import { z } from "zod";

/**
 * A tuple that also accepts a shorter list, whose missing items count as absent. The check sees a
 * list of full length, so its output has one too.
 */
export function paddedTuple<const Items extends readonly [z.ZodType, ...z.ZodType[]]>(
  items: Items,
) {
  const tuple = z.tuple(items);
  const padded = z.preprocess(
    (value) =>
      Array.isArray(value) && value.length < items.length
        ? items.map((_, index) => value[index])
        : value,
    tuple,
  );
  // The padding takes any value; callers still give what the tuple takes.
  return padded as unknown as z.ZodType<z.output<typeof tuple>, z.input<typeof tuple>>;
}
