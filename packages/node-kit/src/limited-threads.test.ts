import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { ThreadPool } from "./limited-threads.ts";

/** What documents can leave behind in a thread that has answered already. */
const CARELESS = `
  import { serveRequests } from "${import.meta.resolve("./thread-server.ts")}";
  const leftovers = {
    rejection: () => setTimeout(() => Promise.reject(new Error("late")), 20),
    exception: () => setTimeout(() => { throw new Error("late"); }, 20),
    nothing: () => {},
  };
  serveRequests(async (name) => { leftovers[name](); return name; });
`;

test.each(["rejection", "exception"])("a late %s harms no other document", async (leftover) => {
  const module = new URL(`data:text/javascript,${encodeURIComponent(CARELESS)}`);
  const threads = new ThreadPool<string, string>(module);
  expect(await threads.run(leftover)).toBe(leftover);
  await sleep(200);
  expect(await threads.run("nothing")).toBe("nothing");
  await threads.close();
});
