/** The engine's entry module inside an SDK home, with forward slashes. */
export const ENTRY_RELATIVE_PATH = "lib/inkwright.mjs";

/** The engine would be created without local assets. */
export class InkwrightAssetsMissingError extends Error {
  override readonly name = "InkwrightAssetsMissingError";

  constructor() {
    super(
      "Inkwright needs a local asset directory (assets.base) to export PDF — leaving it unset does not disable export, it silently redirects font/asset lookups to the CDN, which 403s. Configure an asset directory or do not create the system.",
    );
  }
}

/** None of the folders tried holds the engine. */
export class InkwrightRuntimeMissingError extends Error {
  override readonly name = "InkwrightRuntimeMissingError";

  constructor(tried: readonly string[]) {
    super(
      `Inkwright SDK not found — none of the following contain ${ENTRY_RELATIVE_PATH}:\n` +
        `${tried.map((folder) => `  - ${folder}`).join("\n")}\n\n` +
        "Install it once per machine with:  veltrane-harness install-runtime\n" +
        "It is cached under the harness home and shared by every checkout, worktree and app.\n",
    );
  }
}

/** A PDF was to be opened with the authoring engine. */
export class PdfImportError extends Error {
  override readonly name = "PdfImportError";

  constructor(detail?: string) {
    super(
      `Inkwright cannot import PDF — it authors DOCX/Markdown/RTF/ODT content, not PDF layout. Use the viewer package for PDF work.${detail ? ` (${detail})` : ""}`,
    );
  }
}

const DOCJSON_DETAILS = {
  "no-envelope":
    'it is a DocJSON content model with no persistence envelope — no "type"/"version" pair, which is what `model()` puts around one. Write the model with `save-docjson`, or open the document it was built from',
  misnamed:
    "its bytes are a DocJSON content model, but its extension claims another format and routes it to that importer instead. Name it `.docjson`",
};

/** The engine's content model came without its envelope, or under another format's extension. */
export class DocJsonImportError extends Error {
  override readonly name = "DocJsonImportError";

  constructor(description: string, reason: keyof typeof DOCJSON_DETAILS) {
    super(
      `Inkwright cannot import "${description}": ${DOCJSON_DETAILS[reason]}. Importing it as plain text would answer every read with one block of JSON and no tracked changes at all.`,
    );
  }
}

/** A document was to be saved or created under an extension that has no save format. */
export class UnsupportedSourceError extends Error {
  override readonly name = "UnsupportedSourceError";

  constructor(
    description: string,
    reason = "this source format has no editable document structure to write back",
  ) {
    super(`Inkwright imported "${description}" but cannot save it back in place — ${reason}.`);
  }
}
