/**
 * The start tag of an empty script element in the HTML of a canvas page, with its attributes. One that
 * names a document is filled with the document's bytes.
 */
export const EMPTY_SCRIPT = /<script\b([^<>]*)>(?=\s*<\/script>)/gi;

/** The document whose bytes a script element gets, from the text of its attributes. */
export function embeddedDocumentOf(attributes: string): string | undefined {
  const [, , name] = /\sdata-kyr-document=(["'])(.*?)\1/is.exec(attributes) ?? [];
  return name?.replaceAll("&amp;", "&");
}
