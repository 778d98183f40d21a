import type { ProductName } from "../data/state.ts";

/** The products by name, with the scope that a sign-in needs to use each. */
export const PRODUCT_SCOPES: Readonly<Record<ProductName, string>> = {
  processor: "product:processor",
  data_extraction: "product:data_extraction",
  viewer: "product:viewer",
  ai_gateway: "product:ai_gateway",
};

/** All that an app can ask for. */
export const SCOPES: readonly string[] = [
  ...Object.values(PRODUCT_SCOPES),
  "offline_access",
  "email",
  "billing:read",
];
