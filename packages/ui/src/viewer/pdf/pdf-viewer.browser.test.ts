import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PagewellLoadConfig, PagewellOverlayItem } from "../shared/pagewell-sdk.ts";
import { mountPdfViaPagewell, type PdfMountOptions } from "./pdf-viewer.ts";

const NEVER = new Promise<never>(() => {});

class Value {
  constructor(members: object) {
    Object.assign(this, members);
  }
}

/** An SDK that can be made to stall, with a viewer of twelve pages that records what it is told. */
function installSdk() {
  const events = new EventTarget();
  const overlays = new Map<string, PagewellOverlayItem>();
  const instance = {
    totalPageCount: 12,
    viewState: { currentPageIndex: 2 },
    setViewState: vi.fn(),
    jumpToRect: vi.fn(),
    findText: vi.fn(async (text: string, _pageIndex: number) => {
      if (text === "A scan") throw new Error("No text can be located.");
      const line = { left: 10, top: 20, width: 30, height: 10 };
      const match = { rects: [line, { ...line, top: 30, width: 50 }] };
      return text === "Twice" ? [match, match] : [match];
    }),
    finishInput: async () => events.dispatchEvent(new Event("annotations.create")),
    exportPDF: vi.fn(async () => new ArrayBuffer(4)),
    addEventListener: events.addEventListener.bind(events),
    removeEventListener: events.removeEventListener.bind(events),
    setCustomOverlayItem: async (item: PagewellOverlayItem) => overlays.set(item.id, item),
    removeCustomOverlayItem: async (id: string) => overlays.delete(id),
  };
  const sdk = {
    load: vi.fn(async (_config: PagewellLoadConfig): Promise<object> => instance),
    unload: vi.fn((): unknown => undefined),
    Geometry: { Rect: Value, Point: Value },
    CustomOverlayItem: Value,
  };
  vi.stubGlobal("VeltraneViewer", sdk);
  return { sdk, instance, overlays, emit: (name: string) => events.dispatchEvent(new Event(name)) };
}

function mount(options: Partial<PdfMountOptions> = {}, height = 100) {
  const element = document.body.appendChild(document.createElement("div"));
  element.style.height = `${height}px`;
  const bytes = new Uint8Array([1, 2, 3]);
  return mountPdfViaPagewell(element, { docPath: "a.pdf", bytes, metered: false, ...options });
}

/** Runs the clock until the mount has failed. Returns its message and the seconds that it took. */
async function failureOf(mounting: Promise<unknown>): Promise<[string, number]> {
  const start = performance.now();
  const failure = mounting.then(
    (): [string, number] => ["mounted", 0],
    (error): [string, number] => [error.message, (performance.now() - start) / 1000],
  );
  await vi.runAllTimersAsync();
  return failure;
}

// Animation frames stay real, so that none comes while the clock runs: as in a hidden view.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a load that never settles is tried three times, each with bytes of its own", async () => {
  const { sdk } = installSdk();
  const sizes: number[] = [];
  sdk.load.mockImplementation(({ document }) => {
    sizes.push(document.transfer().byteLength);
    return NEVER;
  });
  expect(await failureOf(mount())).toEqual(["viewer.load() did not settle within 12000ms", 40.5]);
  expect(sizes).toEqual([3, 3, 3]);
});

test("slow unloads use up the budget", async () => {
  const { sdk } = installSdk();
  const earlier = await mount();
  const unloaded = Promise.withResolvers<void>();
  sdk.unload.mockReturnValueOnce(unloaded.promise).mockReturnValueOnce(NEVER);
  earlier.destroy();
  sdk.load.mockReturnValue(NEVER);
  expect(await failureOf(mount({ budgetMs: 50_000 }))).toEqual([
    "mounting a.pdf ran out of its 50000ms budget after 2 attempt(s); the last viewer.load() did not settle within 12000ms",
    38.5,
  ]);
  unloaded.resolve();
});

test.each([
  [402, "Your PDF viewer quota is used up."],
  [500, "refused"],
])("a handshake that is answered with %d is not tried again", async (status, message) => {
  const { sdk } = installSdk();
  sdk.load.mockRejectedValue(Object.assign(new Error("refused"), { status }));
  await expect(mount({ metered: true })).rejects.toThrow(message);
  expect(sdk.load.mock.calls).toMatchObject([[{ session: "token-attached-by-main" }]]);
});

test("an element without a size, or a newer mount, ends the mount before any load", async () => {
  const { sdk } = installSdk();
  expect((await failureOf(mount({}, 0)))[0]).toContain("still has no size after 4000ms");
  const superseded = () => sdk.unload.mock.calls.length > 0;
  await expect(mount({ superseded })).rejects.toThrow("a.pdf was superseded by a newer mount");
  expect(sdk.load).not.toHaveBeenCalled();
});

test("an export is reused until the next edit, which keeps the document dirty", async () => {
  const { instance, emit } = installSdk();
  const { live } = await mount();
  emit("annotations.create");
  await live!.readBytes();
  const { version } = await live!.readBytes();
  expect([version, instance.exportPDF.mock.calls.length]).toEqual([1, 1]);
  emit("formFieldValues.update");
  const exporting = live!.readBytes();
  emit("annotations.delete");
  live!.markSaved((await exporting).version);
  expect(live!.isDirty()).toBe(true);
});

test("what the person has begun is an edit before the document leaves", async () => {
  installSdk();
  const { live } = await mount();
  await live!.finishTyping!();
  expect(live!.isDirty()).toBe(true);
});

test("citations replace each other's marks, and a failed one leaves them", async () => {
  const { instance, overlays } = installSdk();
  const handle = await mount();
  const rects = [
    { left: 10, top: 20, width: 30, height: 10 },
    { left: 5, top: 30, width: 10, height: 10 },
  ];
  const marks = {
    citations: [
      { pageIndex: 0, rects: [rects[0]!] },
      { pageIndex: 3, rects },
    ],
    activeIndex: 1,
  };
  const outcomes = await Promise.allSettled([
    handle.showCitation({ pageIndex: 1, rects }),
    handle.showCitation({ pageIndex: 3, rects, marks }),
    handle.showCitation({ pageIndex: 12, rects }),
  ]);
  expect(outcomes[2]).toMatchObject({
    reason: { message: "This citation names page 13, but the document has 12 pages." },
  });
  expect(instance.jumpToRect).toHaveBeenLastCalledWith(3, {
    left: 5,
    top: 20,
    width: 35,
    height: 20,
  });
  const shown = [...overlays].map(([id, { node }]) => [
    id,
    (node as HTMLElement).dataset.kyrCitationMark,
  ]);
  expect(shown).toEqual([
    ["citation-0-0-0", "other"],
    ["citation-1-3-0", "active"],
    ["citation-1-3-1", "active"],
  ]);
  handle.destroy();
  expect(overlays.size).toBe(0);
  await expect(handle.showCitation({ pageIndex: 0, rects })).rejects.toThrow(
    "destroyed PDF viewer",
  );
});

test("a passage of a PDF that has changed is marked where its text stands now", async () => {
  const { instance, overlays } = installSdk();
  const handle = await mount();
  const texts = ["A scan", "Twice", "Rent is due on the first of each month."];
  const citations = texts.map((textOnPage) => ({ pageIndex: 3, rects: [], textOnPage }));
  await handle.showCitation({ ...citations[2]!, marks: { citations, activeIndex: 2 } });
  const place = { left: 10, top: 20, width: 50, height: 20 };
  expect(instance.jumpToRect).toHaveBeenLastCalledWith(3, place);
  expect([...overlays.keys()]).toEqual(["citation-2-3-0"]);
});
