/*
 * Pins how a store path is derived from a document path: a hash for canonical bundles, and a
 * hashed workspace folder plus the relative path for legacy ones. Expected legacy folders are
 * built with `workspaceNamespace` itself, so only the canonical test fixes a literal digest.
 */
import { expect, test } from "vitest";
import { canonicalBundleDir, locateLegacyBundle, workspaceNamespace } from "./bundle-paths.ts";

test("a canonical bundle is named by the SHA-256 of the document's path", () => {
  expect(canonicalBundleDir("/store", "/docs/é.pdf")).toBe(
    "/store/by-path/fe19a21766cb4ba58872e23138b2cd6cb293ff4acdf7ae675df4da7d9a2cc0a6",
  );
  expect(() => canonicalBundleDir("/store", "docs/a.pdf")).toThrow(
    "bundle path must be absolute: docs/a.pdf",
  );
});

// `..q3.pdf` is a file name, since only `..` alone or before a separator climbs out.
test.each([
  { document: "/work/reports/q3.pdf", relPath: "reports/q3.pdf" },
  { document: "/work/..q3.pdf", relPath: "..q3.pdf" },
  { document: "/work", relPath: "" },
])("a legacy bundle bears the document's relative path: $document", ({ document, relPath }) => {
  const location = locateLegacyBundle("/store", "/work", document);
  const folder = `/store/${workspaceNamespace("/work")}`;
  const bundleDir = relPath ? `${folder}/${relPath}` : folder;
  expect(location).toEqual({ ok: true, value: { relPath, bundleDir } });
});

// `/workshop` shares the text prefix `/work`, yet its relative path is `../workshop/q3.pdf`.
test.each(["/", "/other/q3.pdf", "/workshop/q3.pdf"])("%s lies outside /work", (document) => {
  const location = locateLegacyBundle("/store", "/work", document);
  expect(location).toEqual({ ok: false, refusal: "outside-root" });
});
