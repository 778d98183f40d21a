/*
 * Builds tokens by hand and compares what the decoder reads from them, as organization, subject
 * and email, or undefined when no usable claim is left.
 */
import { expect, test } from "vitest";
import { decodeSessionIdentity } from "./identity.ts";

/**
 * The decoder reads only the middle part, so one letter does for header and signature.
 */
const tokenOf = (claims: unknown) =>
  `h.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.s`;

test.each([
  [tokenOf({ sub: "u1", organization_id: "o1", email: "ä@b.c" }), ["o1", "u1", "ä@b.c"]],
  [tokenOf({ sub: "u1", email: 5 }), [undefined, "u1", undefined]],
  [tokenOf({ exp: 1 }), undefined],
  [tokenOf([{ sub: "u1" }]), undefined],
  [tokenOf(null), undefined],
  ["h.e30", undefined],
  ["h..s", undefined],
  ["h.%%%.s", undefined],
])("reads %s", (token, expected) => {
  const identity = decodeSessionIdentity(token);
  expect(identity && [identity.organizationId, identity.subject, identity.email]).toEqual(expected);
});
