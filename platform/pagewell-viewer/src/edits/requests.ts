import { z } from "zod";

/** What scripts may ask to be changed. Page indices count from 0; lengths are in points. */

const ColorSchema = z.string().regex(/^#[0-9a-f]{6}$/i, 'a colour is written as "#rrggbb"');

const PageRectSchema = z.object({
  left: z.number(),
  top: z.number(),
  width: z.number().positive(),
  height: z.number().positive(),
});

const common = {
  pageIndex: z.int(),
  color: ColorSchema.optional(),
  author: z.string().optional(),
};

export const NewAnnotationSchema = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("highlight"),
    ...common,
    rects: z.array(PageRectSchema).min(1).max(500),
    comment: z.string().optional(),
  }),
  z.strictObject({
    type: z.literal("freeText"),
    ...common,
    text: z.string().trim().min(1),
    /** The top left corner, and the width at which lines wrap: by default the rest of the page. */
    rect: PageRectSchema.partial({ width: true, height: true }),
    fontSize: z.number().min(4).max(96).optional(),
  }),
]);
export type NewAnnotation = z.infer<typeof NewAnnotationSchema>;

export const AnnotationChangeSchema = z.strictObject({
  id: z.string(),
  /** For a highlight or a drawing. The empty text removes the comment. */
  comment: z.string().optional(),
  /** For a highlight or a free text. */
  color: ColorSchema.optional(),
  /** For a free text. */
  text: z.string().trim().min(1).optional(),
});
export type AnnotationChange = z.infer<typeof AnnotationChangeSchema>;

export const FieldValueSchema = z.union([z.string(), z.boolean(), z.array(z.string())]);
export type FieldValue = z.infer<typeof FieldValueSchema>;

/** Validates a script's argument, and throws an error that lists all its problems. */
export function checked<T>(schema: z.ZodType<T>, value: unknown): T {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  throw new Error(`Nothing was changed.\n${z.prettifyError(result.error)}`);
}
