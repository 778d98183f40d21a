/*
 * Follows one job through the register: its bundle service can't be had before a workspace root is
 * entered, and is gone once the job is forgotten.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { createJobRegister } from "./job-register.ts";

test("each task has one service for the documents in its workspace, until it is deleted", async () => {
  const jobs = createJobRegister(temporaryFolder());
  const root = temporaryFolder();
  writeFileSync(join(root, "a.pdf"), "%PDF-1.7\n%%EOF\n");
  const unknown = "no workspace root registered for agent a";
  expect(() => jobs.bundleServiceForAgent("a")).toThrow(unknown);

  jobs.workspaceRootByAgent.set("a", root);
  const service = jobs.bundleServiceForAgent("a");
  expect(await service.forFile("a.pdf")).toMatchObject({ checkoutPath: join(root, "a.pdf") });
  // Compares identity, so a second service for the same job would fail here.
  expect(jobs.bundleServiceForAgent("a")).toBe(service);

  // Both maps must drop the job, since a service left behind would be returned without asking for
  // the root.
  jobs.forgetJob("a");
  expect(() => jobs.bundleServiceForAgent("a")).toThrow(unknown);
});
