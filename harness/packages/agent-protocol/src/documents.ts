/** Which engine a document belongs to. */
export type DocumentKind = "pdf" | "inkwright" | "unrecognized";

/** Which viewer shows a document. */
export type ViewerKind = "pdf" | "markdown" | "text" | "inkwright" | "none";

/**
 * How the agent reads a file. "none" means that it is not a document; "unsupported", that it is one
 * without a reader.
 */
export type Reading = "pdf" | "word" | "text" | "image" | "unsupported" | "none";

/** Which icon a file gets. */
export type FileIconKind = "pdf" | "word" | "markdown" | "text" | "image" | "generic";

interface FileType {
  kind: DocumentKind;
  viewer: ViewerKind;
  reading: Reading;
  icon: FileIconKind;
  /** Whether a valid file is a ZIP package. */
  isPackage?: true;
  /** Whether the document store holds it. */
  isStored?: true;
}

const PDF = { kind: "pdf", viewer: "pdf", reading: "pdf", icon: "pdf" } as const;
const WORD = { kind: "inkwright", viewer: "inkwright", reading: "word", icon: "word" } as const;
/** Markdown and plain text belong to the authoring engine by kind, but open in editors of their own. */
const NOTES = { kind: "inkwright", viewer: "markdown", reading: "text", icon: "markdown" } as const;
const TEXT = { kind: "unrecognized", viewer: "text", reading: "text", icon: "text" } as const;
const PICTURE = {
  kind: "inkwright",
  viewer: "inkwright",
  reading: "image",
  icon: "image",
} as const;
const OFFICE = {
  kind: "unrecognized",
  viewer: "none",
  reading: "unsupported",
  icon: "generic",
} as const;
const OTHER = { kind: "unrecognized", viewer: "none", reading: "none", icon: "generic" } as const;

/** All that the app knows of a file by its extension. */
const FILE_TYPES: ReadonlyMap<string, FileType> = new Map([
  ...rows("pdf", { ...PDF, isStored: true }),
  ...rows("docx", { ...WORD, isPackage: true, isStored: true }),
  ...rows("dotx docm odt", { ...WORD, isPackage: true }),
  ...rows("rtf", WORD),
  ...rows("md markdown", NOTES),
  ...rows("txt", { ...TEXT, kind: "inkwright" }),
  ...rows("png jpg jpeg", { ...PICTURE, isStored: true }),
  ...rows("gif webp", PICTURE),
  ...rows("bmp", { ...PICTURE, reading: "unsupported" }),
  ...rows("xlsx pptx", { ...OFFICE, isStored: true }),
  ...rows("doc xls ppt", OFFICE),
  ...rows(
    `text log csv tsv json jsonl yaml yml toml ini cfg conf env xml html htm css scss less
     js jsx ts tsx mjs cjs py rb go rs java kt c h cc cpp hpp cs php sh bash zsh sql graphql proto
     swift`,
    TEXT,
  ),
]);

function rows(extensions: string, type: FileType): [string, FileType][] {
  return extensions.split(/\s+/).map((extension) => [extension, type]);
}

function typeOf(pathOrName: string): FileType {
  return FILE_TYPES.get(extensionOf(pathOrName)) ?? OTHER;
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
  return typeOf(pathOrName).kind;
}

/** The viewer of a document whose kind may be known from elsewhere than its name. */
export function resolveViewerKind(pathOrName: string, kind: DocumentKind): ViewerKind {
  if (kind === "pdf") return "pdf";
  const { viewer } = typeOf(pathOrName);
  if (viewer === "markdown" || viewer === "text") return viewer;
  return kind === "inkwright" ? "inkwright" : "none";
}

/** Whether the app can show a file with this name. */
export function hasViewer(pathOrName: string): boolean {
  return typeOf(pathOrName).viewer !== "none";
}

export function readingOf(pathOrName: string): Reading {
  return typeOf(pathOrName).reading;
}

export function fileIconOf(pathOrName: string): FileIconKind {
  return typeOf(pathOrName).icon;
}

/** Whether the document store holds files with this name. */
export function isDocumentPath(pathOrName: string): boolean {
  return typeOf(pathOrName).isStored === true;
}

/** Whether a valid file with this name is a ZIP package. */
export function expectsZipPackage(pathOrName: string): boolean {
  return typeOf(pathOrName).isPackage === true;
}

const ZIP_LOCAL_FILE_HEADER = [0x50, 0x4b, 0x03, 0x04];
const COMPOUND_FILE_HEADER = [0xd0, 0xcf, 0x11, 0xe0];

export function isZipPackage(bytes: Uint8Array): boolean {
  return ZIP_LOCAL_FILE_HEADER.every((byte, index) => bytes[index] === byte);
}

/** Whether an office document is protected by a password or in the binary format of old versions. */
export function isCompoundFile(bytes: Uint8Array): boolean {
  return COMPOUND_FILE_HEADER.every((byte, index) => bytes[index] === byte);
}

/** Whether the viewer runs in a native view. */
export function usesEngineView(kind: ViewerKind): boolean {
  return kind === "pdf" || kind === "inkwright";
}

/** Whether the Word editor shows the file but must not edit it, because it saves only DOCX. */
export function isViewOnlyFormat(pathOrName: string): boolean {
  return typeOf(pathOrName).viewer === "inkwright" && extensionOf(pathOrName) !== "docx";
}

/** Whether the file itself holds its earlier versions. */
export function hasInFileRevisionHistory(kind: ViewerKind): boolean {
  return kind === "pdf";
}

/**
 * Whether a file or folder with this name shows neither on a desk nor in a search. Word processors put a file with
 * "~$" before the name of each document that is open in them.
 */
export function isHiddenName(name: string): boolean {
  return name.startsWith(".") || name.startsWith("~$") || name === "node_modules";
}
