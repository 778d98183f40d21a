/*
 * Runs the services against real temporary folders to check how they keep their address and data
 * when ports, files or the disk fail. Tests restart services on one folder, so what a later start
 * sees is what the earlier one left on disk. They damage, move or rewrite address.json and
 * state.json directly, then judge by origins, replies and file contents.
 */
import { readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestServices } from "../testing/services.ts";
import { redeem, tokensOf } from "../testing/visitor.ts";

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
  // The kept port is polled for ten seconds before the move, which adds 977: 21,000 would become
  // 21,977. The replayed proof fails because each check sends a new random challenge.
  const after = await startTestServices({ dataFolder });
  expect(after.origin).not.toBe(before.origin);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("Apps have to sign in again."));
  await after.close();
  // The stranger still holds the old port, so an equal origin shows that the move was written to
  // address.json.
  expect((await startTestServices({ dataFolder })).origin).toBe(after.origin);
});

test("a damaged file is named and left as it is", async () => {
  const dataFolder = temporaryFolder();
  const path = join(dataFolder, "state.json");
  writeFileSync(path, '{"version":1');
  await expect(startTestServices({ dataFolder })).rejects.toThrow(
    `can't read their data in ${path}`,
  );
  // This is valid JSON, but the schema accepts only version 1.
  writeFileSync(path, '{"version":2}');
  await expect(startTestServices({ dataFolder })).rejects.toThrow("move it away");
});

test("while nothing can be written, the services start, answer, and sign nobody out", async () => {
  const dataFolder = temporaryFolder();
  const first = await startTestServices({ dataFolder });
  const { access_token, refresh_token } = await tokensOf(first.origin);
  await first.close();

  const { mtimeMs } = statSync(dataFolder);
  const { origin } = await startTestServices({ dataFolder });
  // A save creates and renames a temporary file here, which would change the folder's time.
  expect(statSync(dataFolder).mtimeMs).toBe(mtimeMs);

  const away = `${dataFolder}-away`;
  renameSync(dataFolder, away);
  // With a plain file in the folder's place, mkdir fails with a system error code, which trySave
  // logs instead of throwing.
  writeFileSync(dataFolder, "");
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const judged = await fetch(`${origin}/v1/systemone`, {
    method: "POST",
    headers: { authorization: `Bearer ${access_token}`, "content-type": "application/json" },
    body: JSON.stringify({ state: { claim: "a", passage: "b" }, questions: {} }),
  });
  expect(judged.status).toBe(200);
  const refresh = async () =>
    (await redeem(origin, { grant_type: "refresh_token", refresh_token })).json();
  // The old refresh token is handed back and stays valid while a new one can't be stored.
  expect(await refresh()).toMatchObject({ access_token: expect.any(String), refresh_token });
  expect(error).toHaveBeenCalledTimes(2);

  rmSync(dataFolder);
  renameSync(away, dataFolder);
  expect((await refresh()).refresh_token).not.toBe(refresh_token);
});

test("services that another copy has replaced leave its data alone", async () => {
  const dataFolder = temporaryFolder();
  const { origin } = await startTestServices({ dataFolder });
  const { refresh_token } = await tokensOf(origin);
  const path = join(dataFolder, "address.json");
  const own = readFileSync(path, "utf8");
  // Only the port differs, which is enough for isAtAddress to deny ownership. That error has no
  // code, so trySave rethrows it.
  writeFileSync(path, JSON.stringify({ ...JSON.parse(own), port: 21_000 }));
  onTestFinished(() => writeFileSync(path, own));
  const before = readFileSync(join(dataFolder, "state.json"), "utf8");
  const refreshed = await redeem(origin, { grant_type: "refresh_token", refresh_token });
  expect(refreshed.status).toBe(500);
  expect(readFileSync(join(dataFolder, "state.json"), "utf8")).toBe(before);
});

test("files that a power failure left empty count as missing", async () => {
  const dataFolder = temporaryFolder();
  // An empty address.json must be removed first, since link refuses an existing name.
  for (const name of ["address.json", "state.json"]) writeFileSync(join(dataFolder, name), "");
  const { origin } = await startTestServices({ dataFolder });
  expect(await tokensOf(origin)).toHaveProperty("access_token");
});
