/*
 * Lets tests drive a viewer pool without a real window. The pool asks for a view, gets a recorded
 * one, and runs its page scripts in the test's own process against a proxy that logs each call.
 * Such a call then awaits whatever a test has queued for that member, so a mount can be held
 * midway or made to fail. The recorded views are kept in the order of their creation, which lets a
 * test find the page behind a mount and crash it.
 */
import { EventHub } from "@kyr/shell/event-hub.ts";
import type { EmbeddedView, Rectangle, ShellWindow } from "@kyr/shell/window.ts";
import { vi } from "vitest";
import { createViewerPool } from "../window/viewer-pool.ts";
import type { ViewerOpenRequest } from "../window/viewer-request.ts";
import type { ViewerServices } from "../window/viewer-view.ts";

/** A view whose page records the calls of the viewer service, and whose mounts a test can hold up. */
class RecordedView {
  static #count = 0;
  visible = true;
  closed = false;
  crashed = false;
  focused = false;
  /** Where the window's page shows through. */
  opening: Rectangle | null = null;
  /**
   * Calls are logged before their answer is awaited, so one that is held up is listed already.
   */
  readonly calls: [member: string, argument: Record<string, unknown>][] = [];
  readonly #events = new EventHub<{ crashed: undefined }>();
  readonly view: EmbeddedView;

  /** `answer` runs for every call; what it throws or awaits is the page's. */
  constructor(answer: (member: string) => unknown) {
    const service = new Proxy(
      {},
      {
        get: (_, member: string) => async (argument: Record<string, unknown>) => {
          this.calls.push([member, argument]);
          await answer(member);
          return member === "currentPage" ? { pageIndex: 0, pageCount: 3 } : true;
        },
      },
    );
    const page = {
      id: ++RecordedView.#count,
      loadUrl: async () => {},
      async runScript(source: string, bytes?: Uint8Array) {
        // The script is evaluated as an expression that sees the proxy as `__kyrViewerService`.
        // When bytes come along, the expression must yield a function, which then gets them.
        const value = new Function("__kyrViewerService", `return ${source}`)(service);
        return bytes ? value(bytes) : value;
      },
      isDestroyed: () => this.closed,
      hasCrashed: () => this.crashed,
      isFocused: () => this.focused,
      focus: () => (this.focused = true),
      close: () => (this.closed = true),
      on: (name: "crashed", listener: () => void) => this.#events.on(name, listener),
    };
    const setVisible = (visible: boolean) => {
      this.visible = visible;
      // Hiding takes the focus away, and showing doesn't give it back: false stays false under
      // `&&=`.
      this.focused &&= visible;
    };
    this.view = {
      page,
      setVisible,
      setBounds() {},
      setOpening: (opening: Rectangle | null) => (this.opening = opening),
      setBackgroundColor() {},
    } as never;
  }

  crash(): void {
    // The flag is set before the event, so a listener that asks `hasCrashed()` gets true.
    this.crashed = true;
    this.#events.emit("crashed", undefined);
  }

  /** The members called, without the reads of the person's place. */
  get members(): string[] {
    const reads = ["currentPage", "caretPlace"];
    return this.calls.map(([member]) => member).filter((member) => !reads.includes(member));
  }
}

export const BOX = { x: 0, y: 0, width: 800, height: 600 };

/** A metered pool in a window of recorded views. */
export function recordedPool(overrides: Partial<ViewerServices> = {}) {
  const views: RecordedView[] = [];
  const next = new Map<string, Promise<unknown>>();
  const meter = vi.fn(async () => {});
  const reportMeterRefusal = vi.fn();
  const pool = createViewerPool({
    createView() {
      const recorded = new RecordedView((member) => {
        const outcome = next.get(member);
        // An outcome serves a single call; a later one of the same member goes through unless a
        // test queues another.
        next.delete(member);
        return outcome;
      });
      views.push(recorded);
      return recorded.view;
    },
    appRendererUrl: "kyr-app://app/index.html",
    assertMountAllowed() {},
    onShownWithEdits() {},
    metered: () => true,
    hostedBaseUrl: () => "https://api.example/",
    viewerToken: async () => "token",
    meterViewerSession: meter,
    reportMeterRefusal,
    personAuthor: () => "anna@example.com",
    aiAuthor: () => undefined,
    transport: { connectPage() {}, requestDocument: async () => undefined },
    ...overrides,
  });
  const window = {} as ShellWindow;
  pool.attach(window);
  return {
    pool,
    window,
    views,
    meter,
    reportMeterRefusal,
    /** Makes the next call of this member, in whichever page, wait for the returned promise. */
    holdNext(member: string) {
      const held = Promise.withResolvers<void>();
      // A test may reject before any call has picked the promise up, and this keeps that from
      // counting as unhandled. The call that awaits `held.promise` still fails.
      held.promise.catch(() => {});
      next.set(member, held.promise);
      return held;
    },
    open: (mountKey: string, changes: Partial<ViewerOpenRequest> = {}) =>
      pool.open(0, {
        subpath: "lease.pdf",
        agentId: "job",
        bytes: new Uint8Array([1, 2, 3]),
        viewerKind: "pdf",
        mountKey,
        ...changes,
      }),
    announced: () => pool.sources[0]!.announcement()?.docPath,
  };
}
