/*
 * Checks how the harness home, the folder of a person's own skills and usable session ids follow
 * from plain environment objects and strings, so the process's own variables are not read.
 */
import { expect, test } from "vitest";
import { isUsableSessionId, resolveHarnessPaths, resolveUserSkillsDir } from "./harness-paths.ts";

// VELTRANE_HARNESS_HOME is taken as it stands, whereas HOME only supplies the parent of
// `.veltrane-harness`.
test.each([
  { env: { VELTRANE_HARNESS_HOME: "/srv/h", HOME: "/home/ada" }, root: "/srv/h" },
  { env: { VELTRANE_HARNESS_HOME: "", HOME: "/home/ada" }, root: "" },
  { env: { HOME: "/home/ada" }, root: "/home/ada/.veltrane-harness" },
])("$env gives the harness home $root", ({ env, root }) => {
  expect(resolveHarnessPaths(env).root).toBe(root);
});

test("secrets and bundles lie under the harness home", () => {
  const paths = resolveHarnessPaths({ VELTRANE_HARNESS_HOME: "/srv/h" });
  expect(paths.config.authFile).toBe("/srv/h/config/secrets/auth.json");
  expect(paths.state.docbundlesDir).toBe("/srv/h/state/docbundles");
});

test("without a home there is no harness home and no folder of skills", () => {
  expect(() => resolveHarnessPaths({ HOME: "" })).toThrow(
    "resolveHarnessHome: neither VELTRANE_HARNESS_HOME nor HOME is set; cannot determine harness home",
  );
  expect(() => resolveUserSkillsDir({ VELTRANE_AGENTS_HOME: "", HOME: "/home/ada" })).toThrow(
    "resolveUserSkillsDir: neither VELTRANE_AGENTS_HOME nor HOME is set; cannot locate .agents/skills",
  );
});

// "x..y" holds no separator but is still refused, because two dots in a row are matched anywhere
// in the id; a single dot, as in the next test, passes.
test.each(["", "a/b", "a\\b", "x..y"])("%j can't name a session's file", (id) => {
  expect(isUsableSessionId(id)).toBe(false);
});
test("an ordinary id can name a session's file", () => {
  expect(isUsableSessionId("2026-01-02.a")).toBe(true);
});
