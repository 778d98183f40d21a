import { z } from "zod";

/** The products of the cloud service that an account pays for. */
const TAVRI_PRODUCT_NAMES = [
  "processor",
  "signing_workflow",
  "accessibility",
  "data_extraction",
  "viewer",
  "ai_gateway",
] as const;

export const TavriProductNameSchema = z.enum(TAVRI_PRODUCT_NAMES);
export type TavriProductName = z.infer<typeof TavriProductNameSchema>;

/** The display names of the products. */
export const PRODUCT_LABELS: Readonly<Record<TavriProductName, string>> = {
  processor: "Processor",
  signing_workflow: "Signing",
  accessibility: "Accessibility",
  data_extraction: "Data Extraction",
  viewer: "Viewer",
  ai_gateway: "AI Gateway",
};

/** The cloud service refused a use of a product for lack of balance. */
export const TavriRefusalSchema = z.object({
  product: TavriProductNameSchema,
  /** The service's own reason. */
  code: z.string().min(1).max(100).optional(),
});
export type TavriRefusal = z.infer<typeof TavriRefusalSchema>;

/** Refusal codes: pay-as-you-go could not charge the payment method. */
export const PAYMENT_BLOCKED: readonly string[] = ["payg_payment_blocked", "payment_blocked"];

/** Refusal codes: the account's monthly pay-as-you-go limit is reached. */
export const MONTHLY_LIMIT: readonly string[] = [
  "payg_monthly_cap_reached",
  "monthly_limit_reached",
];
