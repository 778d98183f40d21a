// Opens and creates documents: from a path, from bytes, or through the editor that holds one open.
import { lstat, readFile } from "node:fs/promises";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { AuthoringDocument, type EditorRoute, type FileWriter } from "./document.ts";
import type { EngineOptions, EngineSystem } from "./engine-contract.ts";
import { openDocument, saveFormatFor } from "./formats.ts";
import { loadRealCreateSystem } from "./runtime.ts";

/** The kind that an editor reports for the documents of this engine. */
const ENGINE_KIND = "inkwright";

const READ_EDITOR_MODEL = "async (ctx) => ctx.document.saveDocument()";
const READ_EDITOR_TEXT = "async (ctx) => ctx.document.saveDocument({ withoutPictures: true })";

/** The app's side: the documents that are open on screen. */
export interface LiveDocumentHost {
  liveDocument(canonicalPath: string): Promise<{ kind: string; sessionId: string } | null>;
  evaluate(sessionId: string, source: string, arg?: unknown, author?: string): Promise<unknown>;
}

/** How the engine is found and created. */
interface SystemOptions {
  appName?: string;
  /** A local folder of the engine's assets. */
  assetsBase?: string;
  /** The document runtime folder, in which the engine may be staged. */
  runtimeDir?: string | undefined;
  /** Replaces loading the engine from disk. */
  createSystem?: (options: EngineOptions) => Promise<EngineSystem>;
}

/** With both `host` and `canonicalise`, a document that is open on screen is edited there. */
export interface AuthoringOptions extends SystemOptions {
  host?: LiveDocumentHost;
  canonicalise?: (path: string) => Promise<string>;
  /**
   * Copies from the editor come without their pictures, which take seconds to send. Only for callers that
   * don't export them.
   */
  withoutPictures?: boolean;
  /** Replaces the way in which a saved document is put on disk. */
  writeFile?: FileWriter;
}

/** How to open a source. */
interface OpenOptions {
  /** Its extension chooses the importer. The default is the path's last part. */
  fileName?: string;
  /** Opens a copy whose changes stay in memory. */
  detached?: boolean;
}

/** The engine's surface, and the means to end it. */
export interface AuthoringEngine {
  surface: {
    open(source: string | Uint8Array, options?: OpenOptions): Promise<AuthoringDocument>;
    /** A new document with the blocks of this Markdown. It is written when it is saved. */
    create(target: string, markdown: string): Promise<AuthoringDocument>;
  };
  close(): Promise<void>;
}

/** Keeps one system of the engine, from its first use until it is closed. */
class AuthoringSystem {
  readonly #options: SystemOptions;
  #system: Promise<EngineSystem> | undefined;

  constructor(options: SystemOptions) {
    this.#options = options;
  }

  getSystem(): Promise<EngineSystem> {
    this.#system ??= this.#create().catch((error) => {
      this.#system = undefined;
      throw error;
    });
    return this.#system;
  }

  async close(): Promise<void> {
    const pending = this.#system;
    this.#system = undefined;
    // A failure to start was already reported to the caller that requested the system.
    const system = await pending?.catch(() => undefined);
    await system?.destroy();
  }

  async #create(): Promise<EngineSystem> {
    const { appName, assetsBase, runtimeDir, createSystem } = this.#options;
    const options = {
      ...(appName !== undefined && { appName }),
      ...(assetsBase && { assets: { base: assetsBase } }),
    };
    return createSystem ? createSystem(options) : loadRealCreateSystem(options, runtimeDir);
  }
}

/** Creates the surface. The engine itself is loaded when the first document needs it. */
export function createEngine(options: AuthoringOptions = {}): AuthoringEngine {
  const { host, canonicalise, writeFile } = options;
  const readEditor = options.withoutPictures ? READ_EDITOR_TEXT : READ_EDITOR_MODEL;
  const system = new AuthoringSystem(options);

  async function editorFor(path: string, fileName: string): Promise<EditorRoute | undefined> {
    const live = host && canonicalise && (await host.liveDocument(await canonicalise(path)));
    if (!live) return undefined;
    if (live.kind !== ENGINE_KIND) {
      throw new Error(
        `${fileName} is open in the editor as "${live.kind}", not "${ENGINE_KIND}" — refusing to open it with the authoring engine. Close it there, or work on a copy.`,
      );
    }
    return {
      evaluate: (source, arg, author) => host.evaluate(live.sessionId, source, arg, author),
      async reload() {
        const model = await host.evaluate(live.sessionId, readEditor);
        return (await system.getSystem()).loadDocument(model);
      },
    };
  }

  async function openBytes(bytes: Uint8Array, fileName: string, path?: string) {
    const source = openDocument({ fileName, bytes });
    const doc = await (await system.getSystem()).import(bytes, { fileName });
    const origin = path === undefined ? {} : { path, diskDigest: sha256Hex(bytes), writeFile };
    return AuthoringDocument.open(doc, source, origin);
  }

  async function open(source: string | Uint8Array, { fileName, detached }: OpenOptions = {}) {
    if (typeof source !== "string") return openBytes(source, fileName ?? "<bytes>");
    const name = fileName ?? lastPartOf(source);
    const editor = await editorFor(source, name);
    if (!editor) return openBytes(await readFile(source), name, detached ? undefined : source);
    const described = openDocument({ fileName: name });
    const origin = detached ? {} : { path: source, editor };
    return AuthoringDocument.open(await editor.reload(), described, origin);
  }

  async function create(target: string, markdown: string) {
    saveFormatFor(target);
    if (await unlessMissing(lstat(target))) {
      throw new Error(
        `create(${target}): that file already exists. Open it instead, or create somewhere else.`,
      );
    }
    const blank = await (await system.getSystem()).createDocumentFromPlaintext("");
    const origin = { path: target, diskDigest: null, unsaved: true, writeFile };
    const document = AuthoringDocument.open(blank, { fileName: lastPartOf(target) }, origin);
    if (markdown.trim() === "") return document;
    await document.insertBlocks(markdown, { at: "start" });
    // The blank document's own paragraph now stands last.
    await document.edit((draft) => {
      const body = draft.body().content();
      const blocks = body.blocklevels();
      const last = blocks.at(-1);
      const isEmpty = last?.type === "paragraph" && last.asTextView().getPlainText() === "";
      if (isEmpty && blocks.length > 1) body.removeElement(blocks.length - 1);
    });
    return document;
  }

  return { surface: { open, create }, close: () => system.close() };
}

function lastPartOf(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}
