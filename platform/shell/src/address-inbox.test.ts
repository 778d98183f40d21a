import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { AddressInbox, handOver } from "./address-inbox.ts";

const LINK = "desk://billing/complete";

test("an address goes to the app that ran first, and to nobody when none runs", async () => {
  const folder = join(temporaryFolder(), "data");
  expect(await handOver(LINK, folder)).toBe(false);

  const [first, second] = [vi.fn(), vi.fn()];
  const inbox = new AddressInbox(first);
  await inbox.open(folder);
  const later = new AddressInbox(second);
  await later.open(folder);
  expect(await handOver(LINK, folder)).toBe(true);
  expect(await handOver("no address", folder)).toBe(true);
  expect(first.mock.calls).toEqual([[LINK]]);
  expect(second).not.toHaveBeenCalled();

  inbox.close();
  expect(await handOver(LINK, folder)).toBe(false);
  // What an app leaves behind that could not tidy up doesn't stand in the way.
  writeFileSync(join(folder, "open-url.sock"), "");
  await later.open(folder);
  expect(await handOver(LINK, folder)).toBe(true);
  expect(second.mock.calls).toEqual([[LINK]]);
  later.close();
});
