import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import type { CDPSession, Frame } from "playwright-core";
import { countConnections, handlesOf, processesBelow } from "./process-tree.ts";
import type { Workplace } from "./workplace.ts";

/** What the running app holds, by name. */
export type Census = Record<string, number>;

/** How much a figure may rise, by the end of its name. Any other figure must not rise at all. */
function allowanceFor(name: string, documents: number): number {
  // Compiled code comes and goes. Beyond it, each document leaves two turns in a conversation.
  if (name.endsWith("heap")) return 6_000_000 + 50_000 * documents;
  // The browser keeps up to this many idle connections to the main process.
  if (name === "browser connections") return 128;
  // The last Word editor that was closed may stay in memory until the next document.
  // The allowance covers one editor but not two.
  if (name === "viewer nodes") return 500;
  if (name === "viewer listeners") return 45;
  // Idle connections to the model and the services, and the thread that reads PDFs, end late.
  return /sockets|(harness|browser) descriptors/.test(name) ? 8 : 0;
}

/** Describes each figure that has risen by more than the work on so many documents explains. */
export function leaksBetween(before: Census, after: Census, documents: number): string[] {
  return Object.entries(after)
    .filter(([name, figure]) => figure > (before[name] ?? 0) + allowanceFor(name, documents))
    .map(([name, figure]) => `${name}: from ${before[name] ?? 0} to ${figure}`);
}

/** Counts processes, targets, descriptors, watches, nodes, listeners and bytes of heap. */
export async function takeCensus(place: Workplace): Promise<Census> {
  const { window, process: launcher } = place.app;
  const census: Census = {};
  const add = (owner: string, figures: Census) => {
    for (const [name, figure] of Object.entries(figures)) {
      census[`${owner} ${name}`] = (census[`${owner} ${name}`] ?? 0) + figure;
    }
  };
  for (const frame of window.frames()) add(ownerOf(frame), { frames: 1 });
  for (const [owner, figures] of await measurePages(place)) add(owner, figures);
  for (const role of ["main", "harness", "services"] as const) {
    for (const { pid } of place.processes(role)) {
      add(role, { heap: await heapOf(pid, place.heapReports), ...handlesOf(pid) });
    }
  }
  const browsers = place.processes("browser").map(({ pid }) => pid);
  for (const pid of browsers) add("browser", handlesOf(pid));
  const connections = countConnections(place.processes("main")[0]!.pid, browsers);
  add("browser", { connections });
  // These have an allowance of their own, so they don't count among the sockets of either process.
  for (const owner of ["main", "browser"]) add(owner, { sockets: -connections });
  add("app", { processes: processesBelow(launcher.pid!).length });
  add("browser", { targets: await countTargets(place) });
  return census;
}

function ownerOf(frame: Frame): string {
  const query = /[?&](viewer|overlay)=/.exec(frame.url())?.[1];
  return query ?? (frame.parentFrame() ? "page" : "window");
}

async function heapOf(pid: number, reports: string): Promise<number> {
  const report = join(reports, String(pid));
  rmSync(report, { force: true });
  process.kill(pid, "SIGUSR2");
  return untilPasses(() => Number(readFileSync(report, "utf8")));
}

/** The figures are those of a whole process, so frames that share one are measured once. */
async function measurePages({ app: { window } }: Workplace) {
  const measured = new Map<string, [owner: string, figures: Census]>();
  for (const frame of window.frames()) {
    // A frame in its parent's process has no session of its own.
    const session = await window
      .context()
      .newCDPSession(frame)
      .catch(() => undefined);
    if (!session) continue;
    const { id } = await session.send("Runtime.getIsolateId");
    if (!measured.has(id)) measured.set(id, [ownerOf(frame), await measurePage(session)]);
    await session.detach();
  }
  return measured.values();
}

async function measurePage(session: CDPSession): Promise<Census> {
  // The first collection frees the scripts' objects, the second the nodes that those held.
  await session.send("HeapProfiler.collectGarbage");
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize, backingStorageSize } = await session.send("Runtime.getHeapUsage");
  const { documents, nodes, jsEventListeners } = await session.send("Memory.getDOMCounters");
  return { heap: usedSize + backingStorageSize, documents, nodes, listeners: jsEventListeners };
}

async function countTargets({ app: { window } }: Workplace): Promise<number> {
  const session = await window.context().browser()!.newBrowserCDPSession();
  const { targetInfos } = await session.send("Target.getTargets");
  await session.detach();
  return targetInfos.length;
}
