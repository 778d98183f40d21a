/*
 * Builds the records that describe a workflow to the service: actions for its parts and the output
 * wanted. Most constructors return a finished record at once. Those that need a file return the
 * file with a function instead, and the builder calls that function when it has a handle for the
 * file. An output record later also decides the MIME type and file name of the result. Nothing
 * here keeps state or sends anything.
 */
import type { FileInput } from "./file-input.ts";
import { type Members, whenPresent, whenSet } from "./members.ts";
import type { PageRange } from "./page-ranges.ts";

/** How instructions name a file: by the name of its upload, or by an address that the service fetches. */
export type FileHandle = string | { url: string };

/** Something that the service does to one part, or to the whole result. */
export type BuildAction = Members & {
  type:
    | "ocr"
    | "rotate"
    | "watermark"
    | "flatten"
    | "applyInstantJson"
    | "applyXfdf"
    | "createRedactions"
    | "applyRedactions";
};

/** An action that needs a file. The builder registers the file and sends what `createAction` returns. */
export interface ActionWithFileInput {
  /**
   * Tells this object from a finished action; none of the constructors below puts it on a
   * `BuildAction`.
   */
  __needsFileRegistration: true;
  fileInput: FileInput;
  /**
   * Gets nothing but the handle, so the action's other members must already be held in the
   * closure.
   */
  createAction(handle: FileHandle): BuildAction;
}

export type OfficeFormat = "docx" | "xlsx" | "pptx";
/**
 * `jpg` and `jpeg` both go into the output record as given; they are unified only in the result's
 * MIME type.
 */
export type ImageFormat = "png" | "jpeg" | "jpg" | "webp";

/** The form of a workflow's result. */
export type BuildOutput = Members & {
  type: "pdf" | "pdfa" | "pdfua" | "image" | "json-content" | OfficeFormat | "html" | "markdown";
};

export interface PdfOutputOptions {
  metadata?: Members;
  labels?: readonly Members[];
  userPassword?: string;
  ownerPassword?: string;
  /**
   * `undefined` is spelled out because `passwordProtect` hands on its optional permissions as they
   * are, which a bare `?` refuses under `exactOptionalPropertyTypes`.
   */
  userPermissions?: readonly string[] | undefined;
  optimize?: Members;
}

export interface PdfAOutputOptions extends PdfOutputOptions {
  conformance?: string;
  vectorization?: boolean;
  rasterization?: boolean;
}

export interface ImageOutputOptions {
  pages?: PageRange;
  /** In pixels, as is `height`. */
  width?: number;
  height?: number;
  dpi?: number;
}

export interface JsonOutputOptions {
  plainText?: boolean;
  structuredText?: boolean;
  keyValuePairs?: boolean;
  tables?: boolean;
  language?: string | readonly string[];
}

/** The width and the height of a watermark that the caller leaves open. */
const DEFAULT_DIMENSION = { value: 100, unit: "%" } as const;

/** Constructors of actions. They check nothing. */
export const BuildActions = {
  ocr: (language: string | readonly string[]): BuildAction => ({ type: "ocr", language }),
  rotate: (rotateBy: number): BuildAction => ({ type: "rotate", rotateBy }),
  watermarkText: (text: string, options?: Members) => watermark({ text }, options),
  // Gives no action yet: the `image` member can be filled only when the handle is known.
  watermarkImage: (image: FileInput, options?: Members) =>
    withFile(image, (handle) => watermark({ image: handle }, options)),
  flatten: (annotationIds?: readonly (string | number)[]): BuildAction => ({
    type: "flatten",
    ...whenSet({ annotationIds }),
  }),
  applyInstantJson: (input: FileInput) =>
    withFile(input, (file) => ({ type: "applyInstantJson", file })),
  // The options are spread last, so a `type` or `file` among them would win over the one set here.
  applyXfdf: (input: FileInput, options?: Members) =>
    withFile(input, (file) => ({ type: "applyXfdf", file, ...options })),
  createRedactionsText: redactionsBy("text"),
  createRedactionsRegex: redactionsBy("regex"),
  createRedactionsPreset: redactionsBy("preset"),
  applyRedactions: (): BuildAction => ({ type: "applyRedactions" }),
};

/**
 * The three defaults follow the spread and use `??`, so an option that is present but undefined or
 * null still gets its default, while a rotation of 0 is kept. For example, `{ width: 50 }` yields
 * width 50, height 100 % and rotation 0. Other options override `content` where the names are the
 * same.
 */
function watermark(content: Members, options: Members = {}): BuildAction {
  return {
    type: "watermark",
    ...content,
    ...options,
    rotation: options.rotation ?? 0,
    width: options.width ?? DEFAULT_DIMENSION,
    height: options.height ?? DEFAULT_DIMENSION,
  };
}

function withFile(
  fileInput: FileInput,
  createAction: ActionWithFileInput["createAction"],
): ActionWithFileInput {
  return { __needsFileRegistration: true, fileInput, createAction };
}

/**
 * The strategy's name is also the key of what is sought: `createRedactionsText("Total", {}, {
 * caseSensitive: true })` yields the strategy options `{ text: "Total", caseSensitive: true }`.
 * The plain options land one level higher, beside `strategyOptions`, and would replace that member
 * as a whole if they held one of the same name.
 */
function redactionsBy(strategy: "text" | "regex" | "preset") {
  return (sought: string, options?: Members, strategyOptions?: Members): BuildAction => ({
    type: "createRedactions",
    strategy,
    strategyOptions: { [strategy]: sought, ...strategyOptions },
    ...options,
  });
}

/** Constructors of outputs. They check nothing. */
export const BuildOutputs = {
  pdf: (options?: PdfOutputOptions): BuildOutput => ({ type: "pdf", ...pdfMembers(options) }),
  // Only three members are particular to this type; the rest go through `pdfMembers`, as for the
  // other PDF outputs, so a new common option belongs there.
  pdfa: (options: PdfAOutputOptions = {}): BuildOutput => ({
    type: "pdfa",
    ...whenSet({ conformance: options.conformance }),
    ...whenPresent({ vectorization: options.vectorization, rasterization: options.rasterization }),
    ...pdfMembers(options),
  }),
  pdfua: (options?: PdfOutputOptions): BuildOutput => ({ type: "pdfua", ...pdfMembers(options) }),
  image(format: ImageFormat, { pages, width, height, dpi }: ImageOutputOptions = {}): BuildOutput {
    return { type: "image", format, ...whenSet({ pages, width, height, dpi }) };
  },
  // Members are picked by name, so anything else that a caller's object carries stays out of the
  // record.
  jsonContent(options: JsonOutputOptions = {}): BuildOutput {
    const { plainText, structuredText, keyValuePairs, tables, language } = options;
    return {
      type: "json-content",
      ...whenPresent({ plainText, structuredText, keyValuePairs, tables }),
      ...whenSet({ language }),
    };
  },
  // The format is itself the type: `office("docx")` gives `{ type: "docx" }`, without a separate
  // format member.
  office: (type: OfficeFormat): BuildOutput => ({ type }),
  html: (layout: string): BuildOutput => ({ type: "html", layout }),
  markdown: (): BuildOutput => ({ type: "markdown" }),
};

/**
 * Renames the options to the record's snake case, such as `userPassword` to `user_password`. An
 * option that isn't listed here is dropped without notice.
 */
function pdfMembers(options: PdfOutputOptions = {}): Members {
  return whenSet({
    metadata: options.metadata,
    labels: options.labels,
    user_password: options.userPassword,
    owner_password: options.ownerPassword,
    user_permissions: options.userPermissions,
    optimize: options.optimize,
  });
}

const OFFICE = "application/vnd.openxmlformats-officedocument";
/**
 * `as const` makes this a pair; as a plain array of strings it wouldn't fit the map's type.
 */
const PDF = ["application/pdf", "output.pdf"] as const;

/**
 * Keyed by output type. Images are absent because their names depend on the format as well.
 */
const RESULT_FILES = new Map<string, readonly [mimeType: string, filename: string]>([
  ["pdf", PDF],
  ["pdfa", PDF],
  ["pdfua", PDF],
  ["docx", [`${OFFICE}.wordprocessingml.document`, "output.docx"]],
  ["xlsx", [`${OFFICE}.spreadsheetml.sheet`, "output.xlsx"]],
  ["pptx", [`${OFFICE}.presentationml.presentation`, "output.pptx"]],
  ["html", ["text/html", "output.html"]],
  ["markdown", ["text/markdown", "output.md"]],
]);

/** The MIME type and the file name of an output's result. */
export function getMimeTypeForOutput(output: BuildOutput): { mimeType: string; filename: string } {
  if (output.type === "image") {
    // Without a format the result counts as PNG. For `jpg` the MIME type becomes `image/jpeg`, but
    // the file is still named `output.jpg`.
    const format = output.format ?? "png";
    return {
      mimeType: `image/${format === "jpg" ? "jpeg" : format}`,
      filename: `output.${format}`,
    };
  }
  // A type without an entry, such as `json-content`, gets the generic pair.
  const [mimeType, filename] = RESULT_FILES.get(output.type) ?? [
    "application/octet-stream",
    "output",
  ];
  return { mimeType, filename };
}
