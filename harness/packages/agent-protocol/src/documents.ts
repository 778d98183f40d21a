/** Which engine a document belongs to. */
export type DocumentKind = "pdf" | "inkwright" | "unrecognized";

/** Which viewer shows a document. */
export type ViewerKind = "pdf" | "markdown" | "text" | "inkwright" | "none";

/** What the authoring engine opens. */
const EXTENSION_TO_MIME: ReadonlyMap<string, string> = new Map([
  ["docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"],
  ["dotx", "application/vnd.openxmlformats-officedocument.wordprocessingml.template"],
  ["docm", "application/vnd.ms-word.document.macroEnabled.12"],
  ["rtf", "application/rtf"],
  ["odt", "application/vnd.oasis.opendocument.text"],
  ["md", "text/markdown"],
  ["markdown", "text/markdown"],
  ["txt", "text/plain"],
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["bmp", "image/bmp"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
]);

const INKWRIGHT_EXTENSIONS: ReadonlySet<string> = new Set(EXTENSION_TO_MIME.keys());

/** The authoring engine's formats that are not ZIP packages. */
const UNPACKAGED_EXTENSIONS = extensions("rtf md markdown txt png jpg jpeg bmp gif webp");

const MARKDOWN_EXTENSIONS = extensions("md markdown");

/** What the plain-text viewer shows. */
const TEXT_EXTENSIONS = extensions(
  `txt text log csv tsv json jsonl yaml yml toml ini cfg conf env xml html htm css scss less
   js jsx ts tsx mjs cjs py rb go rs java kt c h cc cpp hpp cs php sh bash zsh sql graphql proto
   swift`,
);

function extensions(names: string): ReadonlySet<string> {
  return new Set(names.split(/\s+/));
}

/** The lower-cased extension; "" for a name without one, such as ".env". */
export function extensionOf(pathOrName: string): string {
  const name = pathOrName.slice(
    Math.max(pathOrName.lastIndexOf("/"), pathOrName.lastIndexOf("\\")) + 1,
  );
  const dot = name.lastIndexOf(".");
  return dot <= 0 ? "" : name.slice(dot + 1).toLowerCase();
}

export function classifyDocument(pathOrName: string): DocumentKind {
  const extension = extensionOf(pathOrName);
  if (extension === "pdf") return "pdf";
  return INKWRIGHT_EXTENSIONS.has(extension) ? "inkwright" : "unrecognized";
}

/** Markdown and text belong to the authoring engine by kind, but open in editors of their own. */
export function resolveViewerKind(pathOrName: string, kind: DocumentKind): ViewerKind {
  if (kind === "pdf") return "pdf";
  const extension = extensionOf(pathOrName);
  if (MARKDOWN_EXTENSIONS.has(extension)) return "markdown";
  if (TEXT_EXTENSIONS.has(extension)) return "text";
  return kind === "inkwright" ? "inkwright" : "none";
}

/** Whether the app can show a file with this name. */
export function hasViewer(pathOrName: string): boolean {
  return resolveViewerKind(pathOrName, classifyDocument(pathOrName)) !== "none";
}

/** Whether a valid file with this name is a ZIP package. */
export function expectsZipPackage(pathOrName: string): boolean {
  const extension = extensionOf(pathOrName);
  return INKWRIGHT_EXTENSIONS.has(extension) && !UNPACKAGED_EXTENSIONS.has(extension);
}

const ZIP_LOCAL_FILE_HEADER = [0x50, 0x4b, 0x03, 0x04];

export function isZipPackage(bytes: Uint8Array): boolean {
  return ZIP_LOCAL_FILE_HEADER.every((byte, index) => bytes[index] === byte);
}

/** Whether the viewer runs in a native view. */
export function usesEngineView(kind: ViewerKind): boolean {
  return kind === "pdf" || kind === "inkwright";
}

/** Whether the Word editor shows the file but must not edit it, because it saves only DOCX. */
export function isViewOnlyFormat(pathOrName: string): boolean {
  const viewer = resolveViewerKind(pathOrName, classifyDocument(pathOrName));
  return viewer === "inkwright" && extensionOf(pathOrName) !== "docx";
}

/** Whether the file itself holds its earlier versions. */
export function hasInFileRevisionHistory(kind: ViewerKind): boolean {
  return kind === "pdf";
}
