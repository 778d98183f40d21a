import { flushSync } from "react-dom";
import { sampleSourceAttention } from "../shared/viewer-attention.ts";
import type { ViewerHandle } from "../shared/viewer-handle.ts";
import type {
  CursorPosition,
  LeftEditor,
  SourceEditorHandle,
  SourceEditorOptions,
} from "./source-editor.ts";
import {
  createTextLiveOps,
  DEFAULT_NEWLINE,
  type DecodedSource,
  decodeForDisplay,
  decodeSource,
  NotUtf8Error,
  type SourceEncoding,
} from "./source-encoding.ts";
import { citedLinesNow, resolveCitationLines } from "./source-ranges.ts";

/** "open" records the file's revision as the base of later saves; "read-through" only reads. */
export type LoadPurpose = "open" | "read-through";

/** A file as it was read. */
export interface LoadedBytes {
  readonly bytes: Uint8Array;
  /**
   * When the agent began its work, in milliseconds since 1970, if it alone has changed the file since that was
   * last open here.
   */
  readonly agentSince?: number | undefined;
}

/** Mounts the source editor; asynchronous where its code has to be loaded first. */
export type MountSource = (
  container: HTMLElement,
  options: SourceEditorOptions,
) => SourceEditorHandle | Promise<SourceEditorHandle>;

/** What the view says about the file behind the text. */
export interface TextFileFacts {
  /** The file is not UTF-8, so it is shown read-only. */
  readonly undecodable: boolean;
  readonly mixedNewlines: boolean;
  readonly newlineStyle: "CRLF" | "LF";
}

/** What a text session reads from its view, and reports to it. */
interface TextSessionOptions extends Pick<SourceEditorOptions, "readOnly" | "language" | "label"> {
  readonly container: HTMLElement;
  readonly mountSource: MountSource;
  readonly loadBytes: (purpose: LoadPurpose) => Promise<LoadedBytes>;
  /** Abandons the mount, or destroys the editor once it is mounted. */
  readonly signal: AbortSignal;
  /** What the last editor of this text has left. */
  readonly left: () => LeftEditor | undefined;
  /** Called before an editor is destroyed, with what it leaves if its text is saved. */
  readonly onLeave: (left: LeftEditor | undefined) => void;
  /** Whether the rendered view shows in place of the source. */
  readonly isRendered: () => boolean;
  readonly showSource: () => void;
  readonly focusRendered: () => void;
  readonly onEdited: () => void;
  readonly onCursorChange: (cursor: CursorPosition) => void;
  /** The editor now holds a newer text from disk. */
  readonly onTakenIn: (facts: TextFileFacts) => void;
}

/** One text file, open in the source editor. */
export interface TextSession {
  readonly editor: SourceEditorHandle;
  readonly handle: ViewerHandle;
  readonly facts: TextFileFacts;
}

const PLAIN_ENCODING: SourceEncoding = { bom: false, newline: DEFAULT_NEWLINE, mixed: false };

/** Loads a file into a source editor. Rejects when it can't be loaded, or the signal aborts. */
export async function openTextSession(options: TextSessionOptions): Promise<TextSession> {
  const { signal } = options;
  const { bytes, agentSince } = await options.loadBytes("open");
  signal.throwIfAborted();
  const decoded = decodeIfUtf8(bytes);
  const editor = await options.mountSource(options.container, {
    text: decoded ? decoded.text : decodeForDisplay(bytes),
    readOnly: options.readOnly || !decoded,
    language: options.language,
    label: options.label,
    onChange: options.onEdited,
    onCursorChange: options.onCursorChange,
    left: options.left(),
    changedBy: { agentSince },
  });
  if (signal.aborted) editor.destroy();
  signal.throwIfAborted();
  const encoding = decoded?.encoding;
  const handle = createHandle(editor, encoding, options);
  signal.addEventListener("abort", () => {
    // The person has given up the edits of a text that leaves unsaved.
    options.onLeave(handle.live?.isDirty() ? undefined : editor.leave());
    editor.destroy();
  });
  return { editor, handle, facts: factsOf(encoding) };
}

function decodeIfUtf8(bytes: Uint8Array): DecodedSource | undefined {
  try {
    return decodeSource(bytes);
  } catch (error) {
    if (error instanceof NotUtf8Error) return undefined;
    throw error;
  }
}

/** The facts for the view. `encoding` is undefined for a file that is not UTF-8. */
function factsOf(encoding: SourceEncoding | undefined): TextFileFacts {
  return {
    undecodable: !encoding,
    mixedNewlines: encoding?.mixed ?? false,
    newlineStyle: encoding?.newline === "\r\n" ? "CRLF" : "LF",
  };
}

function createHandle(
  editor: SourceEditorHandle,
  openedEncoding: SourceEncoding | undefined,
  options: TextSessionOptions,
): ViewerHandle {
  const undecodable = !openedEncoding;
  let encoding = openedEncoding ?? PLAIN_ENCODING;
  const live = createTextLiveOps({
    readOriginal: async () => (await options.loadBytes("read-through")).bytes,
    encoding: () => encoding,
    currentText: () => editor.getText(),
    changeCount: () => (undecodable ? 0 : editor.changeCount()),
  });
  return {
    live: {
      ...live,
      markSaved(version) {
        live.markSaved(version);
        if (version === 0 || !encoding.mixed) return;
        // An edited text is saved with one kind of line ending.
        encoding = { ...encoding, mixed: false };
        options.onTakenIn(factsOf(encoding));
      },
      replaceText({ from, to, count, agentSince = Date.now() }) {
        // The editor would write all lines of the file with the same ending.
        if (undecodable || encoding.mixed) return null;
        const [old, next] = [from, to].map((text) => decodeSource(new TextEncoder().encode(text)));
        const text = editor.getText();
        const isWhole = text === old!.text;
        const pieces = isWhole ? ["", ""] : text.split(old!.text);
        // Only as a whole can an empty text be replaced.
        if (pieces.length - 1 !== count || (old!.text === "" && !isWhole)) return false;
        editor.applyText(pieces.join(next!.text), { agentSince, isUnsaved: true });
        options.onTakenIn(factsOf(encoding));
        return true;
      },
    },
    async sampleAttention() {
      try {
        return sampleSourceAttention(editor, options.isRendered());
      } catch {
        return null;
      }
    },
    applyDiskBytes(bytes, agentSince) {
      const decoded = undecodable ? undefined : decodeIfUtf8(bytes);
      if (!decoded) return false;
      editor.applyText(decoded.text, { agentSince });
      encoding = decoded.encoding;
      options.onTakenIn(factsOf(encoding));
      return true;
    },
    text: editor.getText,
    caretLine: () => editor.cursor().line,
    moveCaret: editor.moveCaret,
    focus: () => (options.isRendered() ? options.focusRendered() : editor.focus()),
    write(text, edge) {
      if (!options.isRendered()) editor.write(text, edge);
    },
    find() {
      // What is hidden can't take the keyboard.
      flushSync(options.showSource);
      editor.find();
    },
    async showCitation(target) {
      const now = citedLinesNow(target, editor.getText());
      const lines = resolveCitationLines(editor.lineCount(), { lines: now });
      options.showSource();
      editor.showLines(lines);
    },
    destroy: () => editor.destroy(),
  };
}
