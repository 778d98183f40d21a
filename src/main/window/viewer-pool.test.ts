import { eventually } from "@kyr/test-kit/eventually.ts";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { peerIdOf } from "../pages/shell-server-transport.ts";
import { BOX, recordedPool } from "../testing/viewer-window.ts";
import { documentKey } from "./viewer-request.ts";

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

function shownPool(overrides?: Parameters<typeof recordedPool>[0]) {
  const made = recordedPool(overrides);
  made.pool.setBounds(0, BOX);
  return made;
}

const WORD = { viewerKind: "inkwright", subpath: "letter.docx" } as const;
const PREVIEW = { agentId: "desk-preview", preview: true, readOnly: true };

describe("slots", () => {
  test("only the first has a page until another is used", async () => {
    const { pool, views, window } = recordedPool();
    pool.setBounds(1, null);
    await pool.release(3);
    expect(views.map(({ visible }) => visible)).toEqual([false]);
    pool.setBounds(2, BOX);
    expect(views.map(({ visible }) => visible)).toEqual([false, true]);
    expect(pool.slotOwning(peerIdOf(views[1]!.view.page))?.source.id).toBe("viewer2");
    expect(() => pool.setBounds(4, null)).toThrow("slot 4 does not exist — the pool has 4 slots");
    pool.attach(window);
    expect(views.map(({ closed }) => closed)).toEqual([true, true, false]);
  });

  test("in a starting window the first loads after the first screen, or when it is used", async () => {
    const { pool, views, window } = recordedPool();
    const drawn = Promise.resolve();
    pool.attach(window, drawn);
    expect(views).toHaveLength(1);
    await drawn;
    expect(views).toHaveLength(2);
    pool.attach(window, drawn);
    pool.setBounds(0, BOX);
    await drawn;
    expect(views.map(({ closed }) => closed)).toEqual([true, true, false]);
  });

  test("without a window nothing mounts", async () => {
    const { pool, open } = recordedPool();
    pool.dispose();
    await expect(open("a")).rejects.toThrow("slot 0 cannot mount lease.pdf: the app has no window");
  });

  test("a view that was covered gets its keyboard back, and hands it to its successor", async () => {
    const { pool, views, open } = shownPool();
    await open("a");
    views[0]!.focused = true;
    pool.setCovered(true);
    expect(views[0]).toMatchObject({ visible: false, focused: false });
    pool.setCovered(false);
    await open("b");
    expect(views[1]).toMatchObject({ visible: true, focused: true });
  });

  test("a reset hides the views and withdraws what they announced", async () => {
    const { pool, views, open, announced } = shownPool();
    await open("a");
    await pool.reset();
    expect([views[0]!.visible, announced()]).toEqual([false, undefined]);
    expect(views[0]!.members).toEqual(["mount", "unmount"]);
  });

  test("a reset gives the first slot a fresh page when a view has crashed", async () => {
    const { pool, views, open } = shownPool();
    await open("a");
    views[0]!.crash();
    await pool.reset();
    expect(views.map(({ closed, visible }) => [closed, visible])).toEqual([
      [true, true],
      [false, false],
    ]);
  });
});

describe("opening", () => {
  test("opens of one key join, and the page gets the request", async () => {
    const { views, open, announced, pool } = shownPool();
    await Promise.all([open("a", { resumePageIndex: 2 }), open("a")]);
    await open("a", { bytes: new Uint8Array([9]) });
    expect(views.map(({ members }) => members)).toEqual([["mount"]]);
    expect(views[0]!.calls[0]![1]).toEqual({
      docPath: "lease.pdf",
      agentId: "job",
      mountKey: "a",
      viewerKind: "pdf",
      metered: true,
      hostedBaseUrl: "https://api.example/",
      bytesBase64: "AQID",
      budgetMs: 50_000,
      resumePageIndex: 2,
    });
    expect([announced(), pool.slot(0).currentPage()?.pageCount]).toEqual(["lease.pdf", 3]);
  });

  test.each([{ version: 1 }, { readOnly: true }, { ...WORD, subpath: "letter.odt" }])(
    "%o is read-only and not live",
    async (kind) => {
      const { views, open, announced } = shownPool();
      await open("a");
      await open("b", kind);
      expect([views[1]!.calls[0]![1].readOnly, announced()]).toEqual([true, undefined]);
    },
  );

  test("the first document stays, with its base, when the second fails to mount", async () => {
    const { views, open, announced, holdNext } = shownPool();
    const onHeld = vi.fn();
    await open("a", { onHeld });
    holdNext("mount").reject(new Error("damaged"));
    await expect(open("b", { subpath: "other.pdf", onHeld })).rejects.toThrow("damaged");
    expect(views.map(({ closed }) => closed)).toEqual([false, true]);
    expect([announced(), onHeld.mock.calls]).toEqual(["lease.pdf", [["viewer"]]]);
  });

  test("a fresh page is visible only while its slot is shown, and needs a size", async () => {
    const { pool, views, open, holdNext } = shownPool();
    await open("a");
    const mount = holdNext("mount");
    const opened = open("b");
    await eventually(() => expect(views[1]?.members).toEqual(["mount"]));
    expect(views[1]!.visible).toBe(true);
    pool.setBounds(0, null);
    expect(views[1]!.visible).toBe(false);
    mount.resolve();
    await opened;
    await expect(open("c")).rejects.toThrow("it has no size on screen");
  });

  test("clicks reach the pane below, which keeps what is typed, whenever no document is shown", async () => {
    const { pool, views, open, holdNext } = shownPool();
    const mount = holdNext("mount");
    const opened = open("a");
    expect(views[0]!.opening).toEqual(BOX);
    await eventually(() => expect(views[0]!.members).toEqual(["mount"]));
    expect(views[0]!.opening).toEqual(BOX);
    mount.resolve();
    await opened;
    expect(views[0]!.opening).toBeNull();
    await pool.release(0);
    expect(views[0]!.opening).toEqual(BOX);
    await open("b");
    expect(views[1]!.opening).toBeNull();
  });

  test.each(["release", "attach"] as const)("%s drops the open under way", async (ending) => {
    const { pool, window, views, open, announced, holdNext } = shownPool();
    const mount = holdNext("mount");
    const dropped = open("a");
    await eventually(() => expect(views[0]!.members).toEqual(["mount"]));
    if (ending === "release") await pool.release(0);
    else pool.attach(window);
    pool.setBounds(0, BOX);
    await open("a", { subpath: "again.pdf" });
    mount.reject(new Error("late"));
    await dropped;
    expect(announced()).toBe("again.pdf");
  });

  test("a document takes in its file's new content in place", async () => {
    const { views, open, holdNext } = shownPool();
    const onHeld = vi.fn();
    await open("a", WORD);
    await open("a", { ...WORD, inPlace: true, onHeld });
    expect([views[0]!.members, onHeld.mock.calls]).toEqual([["mount", "takeIn"], [["viewer"]]]);
    holdNext("takeIn").reject(new Error("edited"));
    await expect(open("a", { ...WORD, inPlace: true, onHeld })).rejects.toThrow("edited");
    expect(onHeld).toHaveBeenCalledOnce();
  });

  test("a crashed view counts as released, and the same key mounts afresh", async () => {
    const { pool, views, open, announced } = shownPool();
    await open("a");
    views[0]!.crash();
    expect([announced(), await pool.showCitation({ pageIndex: 0, rects: [] })]).toEqual([
      undefined,
      false,
    ]);
    await open("a");
    expect([views[0]!.closed, announced()]).toEqual([true, "lease.pdf"]);
  });

  test.each([
    { assertMountAllowed: () => expect.unreachable("refused") },
    { viewerToken: () => Promise.reject(new Error("refused")) },
  ])("a refusal before the mount leaves the page alone (%#)", async (overrides) => {
    const { views, open } = shownPool(overrides);
    await expect(open("a")).rejects.toThrow("refused");
    expect(views[0]!.members).toEqual([]);
  });
});

describe("what leaves the screen", () => {
  const keysOf = (names: string) =>
    new Set([...names].map((subpath) => documentKey({ agentId: "job", subpath })));

  /** A pool in which the documents a to e have tabs. They are loaded anew as "a#1" and so on. */
  function poolWithTabs(overrides?: Parameters<typeof recordedPool>[0]) {
    const made = shownPool(overrides);
    made.pool.keepOnly(keysOf("abcde"));
    const open: typeof made.open = (mountKey, changes) =>
      made.open(mountKey, { ...changes, subpath: mountKey[0]! });
    return { ...made, open };
  }

  /** Opens a document whose file has this revision. */
  const at = (revision: string, changes = {}) => ({
    ...WORD,
    revision,
    onHeld: () => ({ revision }),
    ...changes,
  });

  test("comes back in its view, without another charge, and is closed to everybody else meanwhile", async () => {
    const { pool, views, open, announced, meter } = poolWithTabs();
    await open("a", at("1"));
    await pool.putAside(0);
    expect([views[0]!.visible, announced()]).toEqual([false, undefined]);
    await open("b", at("1"));
    expect(announced()).toBe("b");
    await pool.putAside(0);
    expect(await open("a", at("1"))).toBe("view");
    expect(views.map(({ visible, closed }) => [visible, closed])).toEqual([
      [true, false],
      [false, false],
    ]);
    expect([announced(), meter.mock.calls.length]).toEqual(["a", 2]);
    expect(views[0]!.members.filter((member) => member !== "isSaved")).toEqual(["mount"]);
  });

  test("also comes back when the document has been loaded anew in the meantime, and its tab closed", async () => {
    const { pool, open } = poolWithTabs();
    await open("a#1", at("1"));
    await pool.putAside(0);
    expect(await open("a", at("1"))).toBe("view");
  });

  test("takes in what its file has become, or is mounted afresh at its page", async () => {
    const { pool, views, open, holdNext } = poolWithTabs();
    await open("a", at("1"));
    await pool.putAside(0);
    expect(await open("a", at("2"))).toBe("view");
    expect(views[0]!.members).toContain("takeIn");
    pool.slot(0).notePageChange({ pageIndex: 2, pageCount: 3 });
    await pool.putAside(0);
    holdNext("takeIn").reject(new Error("a PDF"));
    expect(await open("a", at("3"))).toBe("page");
    expect(views.map(({ closed }) => closed)).toEqual([true, false]);
    expect(views[1]!.calls[0]![1].resumePageIndex).toBe(2);
  });

  test.each([
    ["with other terms", at("1", { isReviewed: true })],
    ["with edits that an editor has left", at("1", { hasUnsavedEdits: true })],
    ["for another person", at("1"), "ben@example.com"],
  ])("stays away from an open %s", async (_, changes, author = "anna@example.com") => {
    let personAuthor = "anna@example.com";
    const { pool, views, open } = poolWithTabs({ personAuthor: () => personAuthor });
    await open("a", at("1"));
    await pool.putAside(0);
    personAuthor = author;
    expect(await open("a", changes)).not.toBe("view");
    expect(views[1]!.members).toEqual(["mount"]);
  });

  test("is closed when it has unsaved edits or gets some, crashes, makes room, or has no tab any more", async () => {
    const { pool, views, open, holdNext } = poolWithTabs();
    const leave = async (key: string) => {
      await open(key, at("1"));
      await pool.putAside(0);
    };
    const remaining = () => views.flatMap(({ closed }, index) => (closed ? [] : [index]));
    holdNext("isSaved").reject(new Error("hangs"));
    await leave("a");
    expect(remaining()).toEqual([]);
    for (const key of ["a", "b", "c", "d", "e"]) await leave(key);
    expect(remaining()).toEqual([2, 3, 4, 5]);
    views[4]!.crash();
    views[2]!.crash();
    expect(remaining()).toEqual([3, 5]);
    pool.closeLeft(peerIdOf(views[3]!.view.page));
    expect(remaining()).toEqual([5]);
    await leave("a");
    pool.keepOnly(keysOf("a"));
    expect(remaining()).toEqual([6]);
    await pool.reset();
    // An empty one, in which the next document opens.
    expect(remaining()).toEqual([7]);
    pool.setBounds(0, BOX);
    await open("b", at("1"));
    await pool.putAside(0);
    expect(views[7]!.members).toEqual(["mount", "unmount"]);
  });

  test("keeps its history while others are read, and makes room only for those of three others", async () => {
    const { pool, open } = poolWithTabs();
    const leave = async (key: string, isEdited = false) => {
      const resumed = await open(key, at("1"));
      if (isEdited) pool.slot(0).noteEdit();
      await pool.putAside(0);
      return resumed;
    };
    await leave("a", true);
    for (const read of ["b", "c", "d", "e", "b"]) await leave(read);
    expect(await leave("a")).toBe("view");
    for (const edited of ["b", "c"]) await leave(edited, true);
    await leave("d");
    expect([await leave("a"), await leave("d")]).toEqual(["view", "view"]);
    await leave("e", true);
    expect([await leave("b"), await leave("a")]).toEqual(["page", "view"]);
  });

  test("is still there after many PDFs have been looked up", async () => {
    const { pool, open } = poolWithTabs();
    await open("a", at("1"));
    await pool.putAside(0);
    for (const paper of ["b", "c", "d", "e"]) {
      await open(paper);
      await pool.putAside(0);
    }
    expect(await open("a", at("1"))).toBe("view");
  });

  test("is still there for a person who has clicked through the tabs", async () => {
    const { pool, views, open, holdNext } = poolWithTabs();
    await open("a", at("1"));
    await pool.putAside(0);
    const answer = holdNext("isSaved");
    const first = open("a", at("1"));
    await pool.putAside(0);
    answer.resolve();
    await first;
    expect(await open("a", at("1"))).toBe("view");
    expect(views).toHaveLength(1);
  });
});

describe("previews", () => {
  test("a job waits for the preview of its bytes and takes it over, with its charge", async () => {
    const { views, open, meter, announced } = shownPool();
    await Promise.all([open("p", { ...WORD, ...PREVIEW }), open("a", WORD)]);
    expect(views.map(({ members }) => members)).toEqual([["mount", "carry"]]);
    await open("b", WORD);
    expect([meter.mock.calls.length, announced()]).toEqual([1, "letter.docx"]);
  });

  test.each([{ bytes: new Uint8Array([9]) }, { version: 1 }, WORD])(
    "a job's document with %o mounts afresh",
    async (difference) => {
      const { views, open } = shownPool();
      await open("p", PREVIEW);
      await open("a", difference);
      expect(views.map(({ members }) => members)).toEqual([["mount"], ["mount"]]);
    },
  );

  test("a failed carry mounts afresh", async () => {
    const { views, open, holdNext } = shownPool();
    await open("p", PREVIEW);
    holdNext("carry").reject(new Error("gone"));
    await open("a");
    expect(views.map(({ members }) => members)).toEqual([["mount", "carry"], ["mount"]]);
  });
});

describe("charges", () => {
  test("a document is paid once while it stays, also after a dropped mount", async () => {
    const { pool, open, meter, holdNext } = shownPool();
    holdNext("mount").reject(new Error("failed"));
    await expect(open("a", WORD)).rejects.toThrow("failed");
    await pool.release(0);
    await open("b", WORD);
    await open("c", WORD);
    expect(meter).toHaveBeenCalledTimes(1);
    await pool.release(0);
    await open("d", WORD);
    expect(meter).toHaveBeenCalledTimes(2);
  });

  test("a hidden mount is paid when the slot is shown, and stays hidden until then", async () => {
    const { pool, views, open, meter, holdNext } = recordedPool();
    const mount = holdNext("mount");
    const charge = Promise.withResolvers<void>();
    meter.mockReturnValue(charge.promise);
    const opened = open("a", WORD);
    await eventually(() => expect(views[0]!.members).toEqual(["mount"]));
    pool.setBounds(0, BOX);
    expect(views[0]!.visible).toBe(false);
    mount.resolve();
    await opened;
    expect([views[0]!.visible, meter.mock.calls.length]).toEqual([false, 1]);
    charge.resolve();
    await eventually(() => expect(views[0]!.visible).toBe(true));
  });

  test("a refused deferred charge is reported once and never shows the document", async () => {
    const { pool, views, open, meter, reportMeterRefusal } = recordedPool();
    meter.mockRejectedValue("used up");
    await open("a", WORD);
    pool.setBounds(0, BOX);
    await eventually(() => expect(reportMeterRefusal).toHaveBeenCalled());
    pool.setCovered(false);
    expect(reportMeterRefusal.mock.calls).toEqual([["letter.docx", new Error("used up")]]);
    expect([views[0]!.visible, meter.mock.calls.length]).toEqual([false, 1]);
  });
});
