/** The start tag of a script element in the HTML of a canvas page, with its attributes. */
export const SCRIPT_TAG = /<script\b([^<>]*)>/gi;

/** The document whose bytes a script element holds, from the text of its attributes. */
export function embeddedDocumentOf(attributes: string): string | undefined {
  const [, , name] = /\sdata-kyr-document=(["'])(.*?)\1/is.exec(attributes) ?? [];
  return name?.replaceAll("&amp;", "&");
}
