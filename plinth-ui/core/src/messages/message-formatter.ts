/*
 * Looks up a message's translation for one locale, fills in its values, and falls back to the
 * default text or the id when that fails. The catalogue is chosen once, when the formatter is
 * created, so another locale needs another formatter. Each call then tries the full id, the bare
 * id, the default text and finally the id itself. Every problem on the way goes to the
 * `IssueReporter` under a key that decides what counts as the same issue.
 */
import { IntlMessageFormat } from "intl-messageformat";
import { bareIdOf, type MessageDescriptor } from "./message-ids.ts";
import type { IssueReporter } from "./message-issues.ts";

/** Templates in ICU message format, by message id. */
export type MessageCatalogue = Readonly<Record<string, string>>;
/** Catalogues by locale; one for a language also serves its regions. */
export type MessageCatalogues = Readonly<Record<string, MessageCatalogue | undefined>>;
export type MessageValues = Readonly<Record<string, string | number | Date>>;

/**
 * Returns the text of a message in the current locale. It never throws, and always returns some
 * text.
 */
export type FormatMessage = (message: MessageDescriptor | string, values?: MessageValues) => string;

export function createMessageFormatter(
  catalogues: MessageCatalogues,
  locale: string,
  report: IssueReporter = () => {},
): FormatMessage {
  const catalogue = findCatalogue(catalogues, locale);
  const reports = issueReports(locale, report);

  return (message, values) => {
    const { id, defaultMessage } = typeof message === "string" ? { id: message } : message;
    // An empty default counts as none, here and in `renderDefault`, so the hint in the issue
    // matches the text that is shown.
    const fallback = defaultMessage ? "default" : "bare";
    const renderDefault = () => {
      // The last resort, which needs no formatting and so can't fail.
      if (!defaultMessage) return id;
      return attempt(
        () => formatTemplate(defaultMessage, locale, values),
        (error) => {
          reports.malformedDefault(id, defaultMessage, error);
          return defaultMessage;
        },
      );
    };

    if (!catalogue) {
      reports.noCatalogue(catalogues);
      // A message with a default is already covered by the report about the whole catalogue. One
      // without shows its bare id, which deserves a report of its own.
      if (!defaultMessage) reports.missing(id, fallback);
      return renderDefault();
    }
    const bareId = bareIdOf(id);
    // The bare id is used only if the full id has no text and the bare one has. With `{ close:
    // "Zu" }`, `plu.drawer.close` resolves to `close`. If neither has a text, the full id stays,
    // so the issue below names that. An empty translation counts as missing.
    const usedId = catalogue[id] || !bareId || !catalogue[bareId] ? id : bareId;
    const template = catalogue[usedId];
    if (!template) {
      reports.missing(id, fallback);
      return renderDefault();
    }
    return attempt(
      () => {
        const text = formatTemplate(template, locale, values);
        // Comes after formatting, so that a broken template under a bare id is reported only as
        // malformed, not as deprecated too.
        if (usedId !== id) reports.deprecatedId(id, usedId);
        return text;
      },
      (error) => {
        reports.malformed(id, usedId, fallback, error);
        return renderDefault();
      },
    );
  };
}

/** Which text shows in place of a translation: the default text, or only the id. */
type Fallback = "default" | "bare";

const HINTS: Record<Fallback, string> = {
  default: "Its `defaultMessage` will be used.",
  bare: "Its id will be shown.",
};

function issueReports(locale: string, report: IssueReporter) {
  const where = `for locale: \`${locale}\``;
  return {
    noCatalogue(catalogues: MessageCatalogues) {
      // A locale may be listed with an undefined catalogue, which doesn't count as supplied.
      const supplied = Object.keys(catalogues).filter((key) => catalogues[key]);
      // English is what the defaults are written in.
      if (supplied.length === 0 || languageOf(locale) === "en") return;
      const list = supplied.map((key) => `\`${key}\``).join(", ");
      // The key holds only the locale, so one report stands for all messages.
      report(`no-catalog:${locale}`, () => ({
        code: "no-catalog-for-locale",
        locale,
        message: `No supplied catalog covers locale: \`${locale}\` (catalogs supplied for ${list}). Every message will use its \`defaultMessage\`, or its id where it has none. File the catalog under a key that matches the active locale.`,
      }));
    },
    missing(id: string, fallback: Fallback) {
      // The fallback is part of the key because the hint depends on it: the same id used with and
      // without a default gives two reports.
      report(`missing:${id}:${locale}:${fallback}`, () => ({
        code: "missing-message",
        locale,
        id,
        message: `Translation not found for key: \`${id}\` ${where}. ${HINTS[fallback]}`,
      }));
    },
    malformed(id: string, usedId: string, fallback: Fallback, error: unknown) {
      const source = usedId === id ? "" : `, supplied under the deprecated bare id \`${usedId}\`,`;
      report(`malformed:${id}:${locale}:${fallback}`, () => ({
        code: "malformed-message",
        locale,
        id,
        error,
        source: "catalog",
        message: `Translation for \`${id}\` ${where}${source} could not be formatted (${reasonOf(error)}). ${HINTS[fallback]}`,
      }));
    },
    malformedDefault(id: string, template: string, error: unknown) {
      // Includes the template, so a default that is edited but still broken is reported anew.
      report(`malformed-default:${id}:${locale}:${template}`, () => ({
        code: "malformed-message",
        locale,
        id,
        error,
        source: "defaultMessage",
        message: `The \`defaultMessage\` for \`${id}\` could not be formatted (${reasonOf(error)}). Its template will render as-is.`,
      }));
    },
    deprecatedId(id: string, bareId: string) {
      report(`legacy:${id}:${locale}`, () => ({
        code: "deprecated-message-id",
        locale,
        id,
        message: `Translation for \`${id}\` resolved via the deprecated bare id \`${bareId}\` ${where}. Regenerate your translation catalog with namespaced keys; the bare-id fallback will be removed in a future major. Until then one translation serves every component that shares the bare id.`,
      }));
    },
  };
}

function findCatalogue(
  catalogues: MessageCatalogues,
  locale: string,
): MessageCatalogue | undefined {
  // `de-AT` falls back to `de`, but `fr` never finds `fr-CA`. Only the first part is tried, so
  // `zh-Hant-TW` goes straight to `zh` and skips `zh-Hant`.
  return catalogues[locale] ?? catalogues[languageOf(locale)];
}

function languageOf(locale: string): string {
  return locale.split("-", 1)[0] ?? locale;
}

function formatTemplate(template: string, locale: string, values?: MessageValues): string {
  // A text without message syntax needs no formatting.
  if (!/[{}']/.test(template)) return template;
  // Throws on broken syntax, and `format` throws when a value is missing, so callers wrap this in
  // `attempt`. Ignoring tags keeps text such as `<of>` as it is.
  const format = new IntlMessageFormat(template, locale, undefined, { ignoreTag: true });
  return String(format.format(values));
}

/**
 * Only `action` is guarded. An error from `recover` would reach the caller, so `recover` has to
 * produce its text without throwing.
 */
function attempt(action: () => string, recover: (error: unknown) => string): string {
  try {
    return action();
  } catch (error) {
    return recover(error);
  }
}

function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
