import { createHmac } from "node:crypto";
import { equalText } from "../data/secrets.ts";

const JWT_HEADER = encode({ alg: "HS256", typ: "JWT" });

/** A token that carries the claims and can't be forged without the key. */
export function signJwt(key: string, claims: Record<string, unknown>): string {
  const signed = `${JWT_HEADER}.${encode(claims)}`;
  return `${signed}.${signature(key, signed)}`;
}

/** The claims of a token that was signed with the key; nothing for any other text. */
export function readJwt(key: string, token: string): unknown {
  const [header, payload, sealed, ...rest] = token.split(".");
  if (header !== JWT_HEADER || !payload || !sealed || rest.length > 0) return undefined;
  if (!equalText(sealed, signature(key, `${header}.${payload}`))) return undefined;
  return JSON.parse(Buffer.from(payload, "base64url").toString("utf8"));
}

function encode(value: unknown): string {
  return Buffer.from(JSON.stringify(value)).toString("base64url");
}

function signature(key: string, text: string): string {
  return createHmac("sha256", key).update(text).digest("base64url");
}
