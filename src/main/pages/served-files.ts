import { readFile } from "node:fs/promises";
import { extname, resolve, sep } from "node:path";
import type { HandlerResponse } from "@kyr/shell/session.ts";

const CONTENT_TYPES: ReadonlyMap<string, string> = new Map([
  [".html", "text/html; charset=utf-8"],
  [".js", "text/javascript; charset=utf-8"],
  [".mjs", "text/javascript; charset=utf-8"],
  [".css", "text/css; charset=utf-8"],
  [".json", "application/json; charset=utf-8"],
  [".map", "application/json; charset=utf-8"],
  [".svg", "image/svg+xml"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".woff", "font/woff"],
  [".woff2", "font/woff2"],
  [".ttf", "font/ttf"],
  [".wasm", "application/wasm"],
]);

/** The header of a file named after its content. The browser keeps compiled code only for such files. */
export const IMMUTABLE = { "cache-control": "max-age=31536000, immutable" };

export const NOT_FOUND: HandlerResponse = { status: 404 };

/**
 * Reads the file that a URL's path names in an absolute folder, with the headers to send it under.
 * Returns nothing when there is no such file or the path leads out of the folder.
 */
export async function readServedFile(folder: string, pathname: string) {
  const relative = decodePath(pathname)?.replace(/^\/+/, "");
  if (relative === undefined || relative.includes("\0")) return undefined;
  const path = resolve(folder, relative || "index.html");
  const bytes = path.startsWith(folder + sep) && (await readFile(path).catch(() => undefined));
  if (!bytes) return undefined;
  const headers = {
    "Content-Type": CONTENT_TYPES.get(extname(path).toLowerCase()) ?? "application/octet-stream",
    "X-Content-Type-Options": "nosniff",
  };
  return { path, bytes, headers };
}

function decodePath(pathname: string): string | undefined {
  try {
    return decodeURIComponent(pathname);
  } catch {
    return undefined;
  }
}
