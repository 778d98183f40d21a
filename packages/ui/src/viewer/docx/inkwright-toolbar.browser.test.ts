import { expect, onTestFinished, test, vi } from "vitest";
import type { InkwrightEditor } from "./inkwright-engine.ts";
import { followInkwrightWidth } from "./inkwright-toolbar.ts";

const COMPACT = "compact-undo and 10 more";
const FULL = "command-palette and 59 more";
const NARROW_FULL = "expanded-fewer-tools and 60 more";

test("the toolbar follows the host's width, and a narrow one can be expanded", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  onTestFinished(() => host.remove());
  host.style.cssText = "width:0;height:10px";
  const toolbars: string[] = [];
  const setActions = vi.fn<InkwrightEditor["setActions"]>();
  const stop = followInkwrightWidth(host, {
    setActions,
    setToolbarConfig: ({ items }) => toolbars.push(`${items[0]!.id} and ${items.length - 1} more`),
  });
  const [actions] = setActions.mock.lastCall!;
  const press = (label: string) => actions.find((action) => action.label === label)!.handler!();
  /** Observers are told in the order of their creation, so the follower has seen the size by then. */
  async function resize(width: number) {
    host.style.width = `${width}px`;
    const { promise, resolve } = Promise.withResolvers();
    const observer = new ResizeObserver(resolve);
    observer.observe(host);
    await promise;
    observer.disconnect();
    await new Promise((next) => setTimeout(next));
  }
  expect([new Set(actions.map(({ id }) => id)).size, toolbars]).toEqual([130, []]);

  await resize(899);
  await resize(500);
  press("More tools");
  press("Fewer tools");
  press("More tools");
  await resize(0);
  expect(toolbars.splice(0)).toEqual([COMPACT, NARROW_FULL, COMPACT, NARROW_FULL]);
  await resize(900);
  await resize(899);
  stop();
  await resize(1000);
  expect(toolbars).toEqual([FULL, COMPACT]);
});
