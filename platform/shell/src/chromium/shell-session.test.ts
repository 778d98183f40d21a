/*
 * Follows one origin through a failed clearing: the first browser session rejects, the origin goes
 * to a list file, and the next connect clears it and removes the file.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { createAddressMap } from "./addresses.ts";
import { type DevToolsSession, SessionClosedError } from "./devtools.ts";
import { BrowserSession } from "./shell-session.ts";

test("what a closing window can't clear any more is cleared in the next one", async () => {
  const list = join(temporaryFolder(), "pages-to-clear.json");
  const addresses = createAddressMap(() => ["kyr-canvas"]);
  // Neither connecting nor clearing touches the proxy or the request rules, so empty objects do
  // for both.
  const session = new BrowserSession({} as never, {} as never, addresses, () => list);
  const browser = (send: () => Promise<object>) => ({ send: vi.fn(send) });
  const closing = browser(() => Promise.reject(new SessionClosedError("The window has closed.")));
  await session.connect(closing as unknown as DevToolsSession);
  // This resolves although each send rejects, because a SessionClosedError makes the session save
  // the origin instead of failing.
  await session.clearStoredData("kyr-canvas://a");
  expect(JSON.parse(readFileSync(list, "utf8"))).toEqual(["kyr-canvas://a"]);

  const next = browser(async () => ({}));
  await session.connect(next as unknown as DevToolsSession);
  // The first connect found no list and sent nothing, so both mocks hold just the two storage
  // commands for this origin.
  expect(next.send.mock.calls).toEqual(closing.send.mock.calls);
  expect(existsSync(list)).toBe(false);
});
