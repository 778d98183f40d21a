import { AnnotationEditorType, type AnnotationEditorUIManager } from "pdfjs-dist";
import type { InteractionMode, SelectedAnnotation } from "../contract.ts";
import type { Pages } from "./pages.ts";
import { rangesByPage } from "./selection.ts";
import { keepShownLines } from "./typed-lines.ts";
import type { ViewStateStore } from "./view-state.ts";

const EDITOR_MODES: ReadonlyMap<InteractionMode | null, number> = new Map([
  [null, AnnotationEditorType.NONE],
  ["TEXT_HIGHLIGHTER", AnnotationEditorType.HIGHLIGHT],
  ["TEXT", AnnotationEditorType.FREETEXT],
  ["INK", AnnotationEditorType.INK],
]);

const ANNOTATION_KINDS: Record<string, SelectedAnnotation["kind"]> = {
  highlight: "Highlight",
  ink: "Ink",
  freetext: "Text",
};

/** The members of a pdf.js annotation editor that this package uses. */
interface Editor {
  id: string;
  /** The id of the file's annotation that it edits, or null. */
  annotationElementId: string | null;
  editorType: string;
  pageIndex: number;
  x: number;
  y: number;
  comment: { text: string | null } | null;
  contentDiv: HTMLElement;
  isInEditMode(): boolean;
  enterInEditMode(): void;
  fixAndSetPosition(): void;
  addToAnnotationStorage(): void;
}

/** A request from pdf.js to switch tools, optionally with an annotation to select. */
interface ModeRequest {
  mode: number;
  editId?: string;
}

/** Connects the view state's tool to pdf.js's highlight, free text and ink editors. */
export class Tools {
  readonly #pages: Pages;
  readonly #state: ViewStateStore;
  readonly #mayAnnotate: () => boolean;
  #manager: AnnotationEditorUIManager | undefined;
  #request: ModeRequest | undefined;
  #lastTool: InteractionMode | null = null;
  /** Whether a stroke may have ended, and no other has begun since, which would go on with the same drawing. */
  #hasStroke = false;
  /** The change of tool under way. What the person has asked for with the new one is done at its end. */
  #change: PromiseWithResolvers<void> | undefined;

  /** `mayAnnotate` is asked before a tool takes effect. */
  constructor(pages: Pages, state: ViewStateStore, mayAnnotate: () => boolean) {
    this.#pages = pages;
    this.#state = state;
    this.#mayAnnotate = mayAnnotate;
    const { events } = pages;
    events.on("annotationeditoruimanager", (event: { uiManager: AnnotationEditorUIManager }) => {
      this.#manager = event.uiManager;
    });
    for (const name of ["switchannotationeditormode", "showannotationeditorui"]) {
      events.on(name, (request: ModeRequest) => this.#followRequest(request));
    }
    events.on("annotationeditormodechanged", ({ mode }: ModeRequest) => {
      if (mode === EDITOR_MODES.get(state.current.interactionMode)) this.#endChange();
    });
    events.on("pagesdestroy", () => this.#endChange());
    events.on("pagesinit", () => this.#applyTool());
    state.follow("interactionMode", () => this.#applyTool());
    addEventListener("pointerup", () => (this.#hasStroke = true), true);
    addEventListener("pointerdown", () => (this.#hasStroke = false), true);
    // pdf.js highlights what is selected on one page, in the same events, and leaves other selections alone.
    addEventListener("pointerup", () => setTimeout(() => this.#highlightEachPage()));
    addEventListener("keyup", ({ key }) => {
      if (key === "Shift") setTimeout(() => this.#highlightEachPage());
    });
    for (const type of ["paste", "drop"] as const) addEventListener(type, refuseFiles, true);
    for (const type of ["copy", "cut", "paste"]) {
      document.documentElement.addEventListener(type, leaveToField);
    }
    keepShownLines();
  }

  /** Resolves when no change of tool is under way. */
  async untilReady(): Promise<void> {
    await this.#change?.promise;
  }

  /** Whether an annotation is selected or being typed. */
  get hasSelection(): boolean {
    return Boolean(this.#manager?.hasSomethingToControl());
  }

  selectedAnnotation(): SelectedAnnotation | null {
    const editor: Editor | undefined = this.#manager?.firstSelectedEditor;
    if (!editor) return null;
    const kind = ANNOTATION_KINDS[editor.editorType] ?? "Stamp";
    // biome-ignore lint/performance/useDomNodeTextContent: the lines are separate elements
    const text = kind === "Text" ? editor.contentDiv.innerText : editor.comment?.text;
    return { kind, pageIndex: editor.pageIndex, text: text ?? "" };
  }

  /** Selects all annotations. */
  selectAll(): void {
    this.#manager?.selectAll();
  }

  /**
   * Undoes or redoes a step. pdf.js needs an active tool for that, so the last one is reactivated.
   */
  travel(direction: "undo" | "redo"): void {
    const manager = this.#manager;
    if (this.#state.current.interactionMode) {
      manager?.commitOrRemove();
      manager?.[direction]();
    } else if (this.#lastTool && !this.#state.current.readOnly) {
      manager?.switchToMode(EDITOR_MODES.get(this.#lastTool), () => manager[direction]());
    }
  }

  /** Sets a colour or size: of the selected annotations, or else of those to come. */
  setParameter(type: number, value: unknown): void {
    this.#pages.events.dispatch("switchannotationeditorparams", { source: this, type, value });
  }

  /** The text that is being typed. */
  get typedText(): Editor | undefined {
    const editor: Editor | undefined = this.#manager?.firstSelectedEditor;
    return editor?.isInEditMode() ? editor : undefined;
  }

  /** The editor of a text that is in the file. */
  textOf(pageIndex: number, annotationId: string): Editor | undefined {
    const editors: Iterable<Editor> = this.#manager?.getEditors(pageIndex) ?? [];
    return [...editors].find((editor) => editor.annotationElementId === annotationId);
  }

  /** Begins a text in the place of another one, whose `x` and `y` these are. */
  beginText(pageIndex: number, x: number, y: number): Editor | undefined {
    const layer = this.#manager?.getLayer(pageIndex);
    const editor: Editor | undefined = layer?.createAndAddNewEditor({ offsetX: 0, offsetY: 0 });
    if (!editor) return undefined;
    Object.assign(editor, { x, y });
    editor.fixAndSetPosition();
    return editor;
  }

  /**
   * Has the storage follow a text from its first letter on, and a drawing from its first stroke. pdf.js adds them when
   * the person turns to something else.
   */
  storeUnfinished(): void {
    this.typedText?.addToAnnotationStorage();
    if (this.#hasStroke) this.#commitStroke();
    this.#hasStroke = false;
  }

  /** A drawing reaches the storage only when it is committed, which also selects it. */
  #commitStroke(): void {
    if (this.#state.current.interactionMode !== "INK" || this.hasSelection) return;
    this.#manager?.unselectAll();
    this.#manager?.unselectAll();
  }

  #highlightEachPage(): void {
    const selection = document.getSelection();
    if (this.#state.current.interactionMode !== "TEXT_HIGHLIGHTER" || !selection?.rangeCount)
      return;
    const ranges = rangesByPage(this.#pages, selection.getRangeAt(0));
    if (ranges.length < 2) return;
    for (const range of ranges) {
      selection.removeAllRanges();
      selection.addRange(range);
      this.#manager?.highlightSelection("main_toolbar");
    }
    selection.removeAllRanges();
  }

  #followRequest(request: ModeRequest): void {
    const tool = [...EDITOR_MODES].find(([, mode]) => mode === request.mode)?.[0];
    if (tool === undefined) return;
    this.#request = request;
    this.#state.update({ interactionMode: tool });
  }

  #endChange(): void {
    this.#change?.resolve();
    this.#change = undefined;
  }

  #applyTool(): void {
    if (!this.#manager) return;
    if (this.#state.current.interactionMode && !this.#mayAnnotate()) {
      // Other listeners have yet to hear of the tool.
      queueMicrotask(() => this.#state.update({ interactionMode: null }));
      return;
    }
    this.#change ??= Promise.withResolvers();
    const tool = this.#state.current.interactionMode;
    const mode = EDITOR_MODES.get(tool)!;
    const request = this.#request?.mode === mode ? this.#request : undefined;
    this.#request = undefined;
    this.#lastTool = tool ?? this.#lastTool;
    this.#manager.commitOrRemove();
    const { viewer } = this.#pages;
    // The published type is that of the setter.
    if (Object.is(viewer.annotationEditorMode, mode)) this.#endChange();
    else viewer.annotationEditorMode = { ...request, mode };
  }
}

/** pdf.js would turn a pasted or dropped picture into a stamp, for which there is no tool here. */
function refuseFiles(event: ClipboardEvent | DragEvent): void {
  const data = "clipboardData" in event ? event.clipboardData : event.dataTransfer;
  if (!data?.types.includes("Files")) return;
  event.preventDefault();
  event.stopPropagation();
}

/**
 * pdf.js would take these events for commands on annotations. It listens for them while a tool is in hand, and often
 * afterwards.
 */
function leaveToField(event: Event): void {
  if ((event.target as Element).closest("input, textarea, dialog")) event.stopPropagation();
}
