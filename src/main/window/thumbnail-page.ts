import { randomUUID } from "node:crypto";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import type { HandlerResponse, SchemePrivileges, ShellSession } from "@kyr/shell/session.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";

const SCHEME = "kyr-thumbnail";
const PAGE_URL = `${SCHEME}://page/`;

/** A drawing that takes longer than this is abandoned, and its page is closed. */
const DRAWING_TIME_MS = 20_000;

/** How long the page's process is kept after its last drawing. */
const IDLE_TIME_MS = 30_000;

/** The scheme of the page that draws thumbnails. */
export const THUMBNAIL_SCHEME_PRIVILEGE: SchemePrivileges = {
  scheme: SCHEME,
  standard: true,
  secure: true,
  supportFetch: true,
};

/** One thumbnail to draw. */
export interface Drawing {
  bytes: Uint8Array;
  /**
   * The address of a module whose `drawFirstPage(bytes, longerSide)` resolves to a canvas or a bitmap.
   * Without one the bytes are a picture.
   */
  drawerUrl?: string;
  /** In pixels. */
  longerSide: number;
}

interface ThumbnailPageParts {
  session: Pick<ShellSession, "handleScheme">;
  mainWindow: () => ShellWindow | undefined;
}

/**
 * A hidden page without a bridge, in which documents are drawn. It has a process of its own, so a
 * document that hangs it holds up nothing on screen. It takes one drawing at a time.
 */
export function createThumbnailPage({ session, mainWindow }: ThumbnailPageParts) {
  let page: ShellPage | undefined;
  let idle: NodeJS.Timeout | undefined;
  /** The page fetches the document, which is far faster than handing it over in a script. */
  let offered: { path: string; bytes: Uint8Array } | undefined;

  session.handleScheme(SCHEME, async ({ url }): Promise<HandlerResponse> => {
    if (url === PAGE_URL) {
      const headers = { "Content-Type": "text/html; charset=utf-8" };
      return { status: 200, headers, body: "<!doctype html><title>Thumbnails</title>" };
    }
    return offered?.path === new URL(url).pathname
      ? { status: 200, body: offered.bytes }
      : { status: 404 };
  });

  function close(): void {
    page?.close();
    page = undefined;
  }

  async function openPage(): Promise<ShellPage> {
    if (page && !page.isDestroyed() && !page.hasCrashed()) return page;
    close();
    const window = mainWindow();
    if (!window) throw new Error("There is no window to draw a thumbnail in.");
    const view = window.addView({ devTools: false }, "underneath");
    view.setVisible(false);
    page = view.page;
    await view.page.loadUrl(PAGE_URL);
    return view.page;
  }

  /** Resolves to a PNG data URL. */
  async function draw({ bytes, ...options }: Drawing): Promise<string> {
    clearTimeout(idle);
    offered = { path: `/${randomUUID()}`, bytes };
    const script = `(${DRAW_IN_PAGE})(${JSON.stringify({ ...options, path: offered.path })})`;
    try {
      const drawn = openPage().then((opened) => opened.runScript(script));
      const url = await valueWithin(drawn, DRAWING_TIME_MS);
      if (url !== TIMED_OUT) return String(url);
      close();
      throw new Error("Drawing the document's thumbnail took too long.");
    } finally {
      offered = undefined;
      idle = setTimeout(close, IDLE_TIME_MS).unref();
    }
  }

  return { draw };
}

const DRAW_IN_PAGE = `async ({ path, drawerUrl, longerSide }) => {
  const file = await (await fetch(path)).blob();
  const picture = drawerUrl
    ? await (await import(drawerUrl)).drawFirstPage(await file.bytes(), longerSide)
    : await createImageBitmap(file);
  const scale = longerSide / Math.max(picture.width, picture.height);
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(picture.width * scale));
  canvas.height = Math.max(1, Math.round(picture.height * scale));
  const context = canvas.getContext("2d");
  context.imageSmoothingQuality = "high";
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close?.();
  return canvas.toDataURL("image/png");
}`;
