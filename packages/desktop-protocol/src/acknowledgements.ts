import { z } from "zod";

/** The file beside the page's own that holds the notices of everything the app is made with. */
export const ACKNOWLEDGEMENTS_FILE = "acknowledgements.json";

const filled = z.string().min(1);

export const AcknowledgementsSchema = z.object({
  /** The name of the web engine's credits file, beside this one. */
  chromium: filled,
  notices: z
    .array(
      z.object({ name: z.string(), version: z.string(), license: z.string(), text: z.string() }),
    )
    .min(1),
});
export type Acknowledgements = z.infer<typeof AcknowledgementsSchema>;

export const ChromiumCreditsSchema = z.object({
  source: filled,
  components: z
    .array(z.object({ name: filled, homepage: z.string().optional(), text: filled }))
    .min(1),
});
export type ChromiumCredits = z.infer<typeof ChromiumCreditsSchema>;
