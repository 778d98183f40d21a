/**
 * The failures of the document store. Callers tell them apart by `code`, which is stable; the
 * message is a whole sentence for people.
 */
export abstract class DocBundleError extends Error {
  abstract readonly code: string;
}

/** A bundle's own copy of the document matches neither the handle nor the manifest, or is missing. */
export class DivergenceError extends DocBundleError {
  override readonly name = "DivergenceError";
  readonly code = "divergence";
}

/** Another writer has changed the bundle since this handle was opened. */
export class StaleHandleError extends DocBundleError {
  override readonly name = "StaleHandleError";
  readonly code = "stale_handle";
}

/** The bundle lock could not be acquired in time. */
export class BundleBusyError extends DocBundleError {
  override readonly name = "BundleBusyError";
  readonly code = "busy";
}

/** A call chain asked again for a lock that it holds already. */
export class BundleLockReentryError extends DocBundleError {
  override readonly name = "BundleLockReentryError";
  readonly code = "lock_reentry";
}

/** The format of a new bundle can't be detected from its bytes. */
export class UnsupportedFormatError extends DocBundleError {
  override readonly name = "UnsupportedFormatError";
  readonly code = "unsupported_format";
}

/** No provider converts between these formats, or the one that does isn't allowed here. */
export class ProviderRouteError extends DocBundleError {
  override readonly name = "ProviderRouteError";
  readonly code = "provider_route";
}

/** A provider can't make the rendition from this document, and trying again won't help. */
export class RenditionExtractionError extends DocBundleError {
  override readonly name = "RenditionExtractionError";
  readonly code = "rendition_extraction";
  /** A short machine phrase, such as "no text layer". */
  readonly reason: string;

  constructor(reason: string, message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
  }
}

/** A missing or bad manifest, a bad argument, or a bad answer of a provider. */
export class ValidationError extends DocBundleError {
  override readonly name = "ValidationError";
  readonly code = "validation";
}

/** The bytes don't begin as a PDF does. */
export class NotAPdfError extends DocBundleError {
  override readonly name = "NotAPdfError";
  readonly code = "not_a_pdf";
}

/** The bytes begin as a PDF does, but hold no whole revision. */
export class MalformedPdfError extends DocBundleError {
  override readonly name = "MalformedPdfError";
  readonly code = "malformed_pdf";
}
