/*
 * Puts a real editor on the page for a test and takes it away when the test ends. Mounting imports
 * the bytes, creates the editor in a fixed host and waits for its load event before it hands out
 * the shadow root. Selections are then made through the DOM, and toolbar commands through real
 * clicks.
 */
import { onTestFinished } from "vitest";
import { page } from "vitest/browser";
import type { InkwrightDocument } from "../document/document.ts";
import type { EditorMode } from "../editor/commands/session.ts";
import type { InkwrightEditor } from "../editor/types.ts";
import { createInkwrightSystem } from "../page.ts";
import { click } from "./input.ts";

/** An editor on the test's page. */
export interface MountedEditor {
  readonly editor: InkwrightEditor;
  readonly document: InkwrightDocument;
  readonly root: ShadowRoot;
  /** The paragraphs that can be edited, in reading order. */
  paragraphs(): HTMLElement[];
  /** Selects from a paragraph and offset to another, in text without objects. */
  select(from: [number, number], to?: [number, number]): void;
}

/** Shows a file in an editor with the author "Pat" until the test ends. */
export async function mountEditor(
  bytes: Uint8Array,
  mode: EditorMode = "edit",
  width = 1200,
): Promise<MountedEditor> {
  if (innerWidth !== 1200) await page.viewport(1200, 800);
  const host = window.document.body.appendChild(window.document.createElement("div"));
  host.style.cssText = `position:fixed;top:0;left:0;width:${width}px;height:800px`;
  const system = await createInkwrightSystem();
  const document = await system.import(bytes, { fileName: "test.docx" });
  const editor = await system.createEditor(host, { document });
  onTestFinished(() => {
    editor.destroy();
    host.remove();
  });
  editor.setEditorMode(mode);
  editor.setAuthor("Pat");
  await new Promise<void>((resolve) => editor.on("document.load", resolve));
  const root = host.firstElementChild!.shadowRoot!;
  // Queried anew at each call, so elements that the editor has replaced are not kept. Paragraphs
  // in text boxes are left out and do not count in the indexes of `select`.
  const paragraphs = () => [...root.querySelectorAll<HTMLElement>(".text p:not(.text-box p)")];
  function select(from: [number, number], to = from): void {
    root.querySelector<HTMLElement>(".sheets")!.focus();
    const [anchor, head] = [from, to].map(([index, offset]) =>
      pointIn(paragraphs()[index]!, offset),
    );
    getSelection()!.setBaseAndExtent(...anchor!, ...head!);
    // The browser sends its own event later; this one runs the listeners before `select` returns.
    window.document.dispatchEvent(new Event("selectionchange"));
  }
  return { editor, document, root, paragraphs, select };
}

/** Presses a button of the toolbar, then entries of the menus that open. */
export async function choose(button: string, ...entries: string[]): Promise<void> {
  // A label may carry a value after a colon: "Size" matches "Size" and "Size: 11", but not
  // "Sizes".
  const labelWithValue = new RegExp(`^${button}(: |$)`);
  await click(page.getByRole("toolbar").getByRole("button", { name: labelWithValue }));
  for (const name of entries) {
    await click(
      page
        .getByRole("menuitem", { name, exact: true })
        .or(page.getByRole("menuitemcheckbox", { name, exact: true })),
    );
  }
}

function pointIn(paragraph: HTMLElement, offset: number): [Node, number] {
  const texts = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
  let rest = offset;
  for (let text = texts.nextNode(); text instanceof Text; text = texts.nextNode()) {
    // An offset on a border stays in the earlier node: with "Supp" and "lier", 4 is the end of
    // "Supp" and 5 is offset 1 in "lier".
    if (rest <= text.length) return [text, rest];
    rest -= text.length;
  }
  // Reached when the paragraph has no text or the offset lies past its end.
  return [paragraph, offset === 0 ? 0 : paragraph.childNodes.length];
}
