import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { AddressInbox, handOver } from "./address-inbox.ts";

const LINK = "desk://billing/complete";

test("an app that was too busy for one address gets the next", async () => {
  const folder = temporaryFolder();
  const source = `import { AddressInbox } from "${import.meta.resolve("./address-inbox.ts")}";
    new AddressInbox(console.log).open(${JSON.stringify(folder)});
    setInterval(() => {}, 1000);`;
  const app = spawn(process.execPath, ["--input-type=module", "-e", source]);
  onTestFinished(() => void app.kill("SIGKILL"));
  await expect.poll(() => readdirSync(folder)).toHaveLength(1);
  app.kill("SIGSTOP");
  expect(await handOver("desk://missed", folder)).toBe(false);
  app.kill("SIGCONT");
  expect(await handOver(LINK, folder)).toBe(true);
  expect(String((await once(app.stdout, "data"))[0])).toBe(`${LINK}\n`);
});

test("an address goes to one of the running apps, if there is one", async () => {
  const folder = join(temporaryFolder(), "data");
  expect(await handOver(LINK, folder)).toBe(false);

  const [first, second] = [vi.fn(), vi.fn()];
  const inboxes = [new AddressInbox(first), new AddressInbox(second)];
  for (const [index, inbox] of inboxes.entries()) inbox.open(folder, index + 2);
  // A stale socket file is skipped.
  writeFileSync(join(folder, "open-url-1.sock"), "");
  expect(await handOver(LINK, folder)).toBe(true);
  expect(await handOver("no address", folder)).toBe(true);
  expect([...first.mock.calls, ...second.mock.calls]).toEqual([[LINK]]);

  const [used, other] = first.mock.calls.length ? [0, second] : [1, first];
  inboxes[used]!.close();
  expect(await handOver(LINK, folder)).toBe(true);
  expect(other).toHaveBeenCalledExactlyOnceWith(LINK);
  inboxes[1 - used]!.close();
  expect(await handOver(LINK, folder)).toBe(false);
});
