import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestServices } from "../testing/services.ts";

test("the services move, and say so, when another program has taken their port", async () => {
  const dataFolder = temporaryFolder();
  const before = await startTestServices({ dataFolder });
  const instance = `${before.origin}/local-services/instance`;
  const heard = await (await fetch(instance)).text();
  await before.close();
  // The other program even replays an earlier proof of the services.
  const stranger = createServer((_, response) => response.end(heard)).listen(
    Number(new URL(before.origin).port),
    "127.0.0.1",
  );
  onTestFinished(() => void stranger.close());

  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const after = await startTestServices({ dataFolder });
  expect(after.origin).not.toBe(before.origin);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("Apps have to sign in again."));
  await after.close();
  expect((await startTestServices({ dataFolder })).origin).toBe(after.origin);
});

test("a damaged file is named and left as it is", async () => {
  const dataFolder = temporaryFolder();
  const path = join(dataFolder, "state.json");
  writeFileSync(path, '{"version":1');
  await expect(startTestServices({ dataFolder })).rejects.toThrow(
    `can't read their data in ${path}`,
  );
  writeFileSync(path, '{"version":2}');
  await expect(startTestServices({ dataFolder })).rejects.toThrow("move it away");
});
