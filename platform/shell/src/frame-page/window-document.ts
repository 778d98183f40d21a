import { guardFromStrayPresses } from "@kyr/node-kit/press-guard.ts";
import { callText } from "../page-scripts/script-text.ts";
import { element } from "./element.ts";
import { createEntryList } from "./entry-list.ts";
import { createFilePickers, type FilePickers, type PickerRequest } from "./file-picker.ts";
import { createFocusKeeper } from "./focus-keeper.ts";
import { createMenuBar, type MenuBar } from "./menu-bar.ts";
import { createMessageBoxes, type MessageBoxes } from "./message-box.ts";
import { createDialogOpener } from "./modal-dialogs.ts";
import { createViews, type Views } from "./views.ts";
import { drawWindowButtons, type WindowButton } from "./window-buttons.ts";
import { WINDOW_STYLE } from "./window-style.ts";

/** The parts of the window's document that the main process calls. */
export interface WindowDocument {
  views: Views;
  menu: MenuBar;
  messages: MessageBoxes;
  pickers: FilePickers;
  title: { set(title: string): void };
  /** Applies to everything in the document, the pages included. */
  zoom: { set(factor: number): void };
}

/** A message from the window's document to the main process. */
export type WindowMessage =
  | { kind: "ready" }
  | { kind: "visibility"; hidden: boolean }
  | { kind: "page-focused"; id: number; path: readonly number[] }
  | { kind: "menu-item"; id: number }
  | { kind: "message-answer"; id: number; button: number }
  | { kind: "picker"; id: number; request: PickerRequest }
  | { kind: "button"; button: WindowButton }
  | { kind: "move" | "grow"; x: number; y: number };

declare global {
  var kyrWindow: WindowDocument;
}

export interface WindowDocumentOptions {
  title: string;
  /** The address of the window's icon. */
  icon: string | undefined;
  /** Whether the document draws the title and the buttons that a window manager would. */
  drawsButtons: boolean;
}

/** The HTML of the window's own document, which holds the app's pages, the menu and the dialogs. */
export function windowDocument({ title, icon, drawsButtons }: WindowDocumentOptions): string {
  const start = callText(startWindowDocument, {
    drawsButtons,
    element,
    createFocusKeeper,
    createViews,
    createMenuBar,
    createDialogOpener,
    guardFromStrayPresses,
    createMessageBoxes,
    createEntryList,
    createFilePickers,
    drawWindowButtons,
  });
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${title.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</title>
<link rel="icon" href="${icon ?? "data:,"}">
<style>${WINDOW_STYLE}</style>
<body>
<header id="strip" hidden><ul id="menus" role="menubar" aria-label="Application menu"></ul></header>
<main id="content"></main>
<script>${start.replaceAll("</", "<\\/")}</script>
</body>
</html>`;
}

interface DocumentParts {
  drawsButtons: boolean;
  element: typeof element;
  createFocusKeeper: typeof createFocusKeeper;
  createViews: typeof createViews;
  createMenuBar: typeof createMenuBar;
  createDialogOpener: typeof createDialogOpener;
  guardFromStrayPresses: typeof guardFromStrayPresses;
  createMessageBoxes: typeof createMessageBoxes;
  createEntryList: typeof createEntryList;
  createFilePickers: typeof createFilePickers;
  drawWindowButtons: typeof drawWindowButtons;
}

/** Runs in the window's document, which gets the source text of this function. */
function startWindowDocument(parts: DocumentParts): void {
  const { element } = parts;
  const post = (message: WindowMessage) => kyrPost(JSON.stringify(message));
  const onPageFocused = (id: number, path: readonly number[]) =>
    post({ kind: "page-focused", id, path });
  const strip = document.getElementById("strip")!;
  const views = parts.createViews(document.getElementById("content")!, onPageFocused);
  const keepFocus = parts.createFocusKeeper(views);
  const menu = parts.createMenuBar({
    bar: document.getElementById("menus")!,
    element,
    keepFocus,
    choose: (id) => post({ kind: "menu-item", id }),
  });
  const openDialog = parts.createDialogOpener(keepFocus);
  globalThis.kyrWindow = {
    views,
    menu: {
      focus: menu.focus,
      show(menus) {
        menu.show(menus);
        strip.hidden = !parts.drawsButtons && menus.length === 0;
      },
    },
    messages: parts.createMessageBoxes({
      element,
      openDialog,
      guardFromStrayPresses: parts.guardFromStrayPresses,
      answer: (id, button) => post({ kind: "message-answer", id, button }),
    }),
    pickers: parts.createFilePickers({
      element,
      openDialog,
      createEntryList: parts.createEntryList,
      guardFromStrayPresses: parts.guardFromStrayPresses,
      request: (id, request) => post({ kind: "picker", id, request }),
    }),
    title: {
      set(title) {
        document.title = title;
      },
    },
    zoom: {
      set(factor) {
        document.documentElement.style.setProperty("--zoom", String(factor));
      },
    },
  };
  if (parts.drawsButtons) {
    parts.drawWindowButtons({
      strip,
      element,
      press: (button) => post({ kind: "button", button }),
      move: (x, y) => post({ kind: "move", x, y }),
      grow: (x, y) => post({ kind: "grow", x, y }),
    });
  }
  // A click beside the pages leaves the keyboard where it is.
  strip.addEventListener("mousedown", (event) => event.preventDefault());
  document.addEventListener("visibilitychange", () =>
    post({ kind: "visibility", hidden: document.hidden }),
  );
  // The browser takes a document's icon once it has loaded, and pages inside it would delay that.
  addEventListener("load", () => post({ kind: "ready" }), { once: true });
}
