import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";

/** The terms of use, on the product's web site. */
export const TERMS_URL = `${SERVICE_ADDRESSES.website}/desktop/terms`;

/** The privacy policy, on the product's web site. */
export const PRIVACY_POLICY_URL = `${SERVICE_ADDRESSES.website}/desktop/privacy-policy`;
