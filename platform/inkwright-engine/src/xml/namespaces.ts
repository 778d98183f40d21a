const OOXML = "http://schemas.openxmlformats.org";
const STRICT = "http://purl.oclc.org/ooxml";
const OFFICE = "http://schemas.microsoft.com/office";
const ODF = "urn:oasis:names:tc:opendocument:xmlns";

/** The namespaces that the engine reads, by its prefix for them: the usual address, then the strict one. */
const NAMESPACES = {
  w: [`${OOXML}/wordprocessingml/2006/main`, `${STRICT}/wordprocessingml/main`],
  r: [`${OOXML}/officeDocument/2006/relationships`, `${STRICT}/officeDocument/relationships`],
  m: [`${OOXML}/officeDocument/2006/math`, `${STRICT}/officeDocument/math`],
  a: [`${OOXML}/drawingml/2006/main`, `${STRICT}/drawingml/main`],
  wp: [
    `${OOXML}/drawingml/2006/wordprocessingDrawing`,
    `${STRICT}/drawingml/wordprocessingDrawing`,
  ],
  pic: [`${OOXML}/drawingml/2006/picture`, `${STRICT}/drawingml/picture`],
  mc: [`${OOXML}/markup-compatibility/2006`],
  w14: [`${OFFICE}/word/2010/wordml`],
  w15: [`${OFFICE}/word/2012/wordml`],
  w16cid: [`${OFFICE}/word/2016/wordml/cid`],
  w16du: [`${OFFICE}/word/2023/wordml/word16du`],
  wps: [`${OFFICE}/word/2010/wordprocessingShape`],
  v: ["urn:schemas-microsoft-com:vml"],
  office: [`${ODF}:office:1.0`],
  text: [`${ODF}:text:1.0`],
  style: [`${ODF}:style:1.0`],
  table: [`${ODF}:table:1.0`],
  fo: [`${ODF}:xsl-fo-compatible:1.0`],
  manifest: [`${ODF}:manifest:1.0`],
  xlink: ["http://www.w3.org/1999/xlink"],
} as const satisfies Record<string, readonly [string, string?]>;

/** A prefix that always stands for the same namespace in a parsed tree. */
export type KnownPrefix = keyof typeof NAMESPACES;

const PREFIXES = new Map<string, string>(
  Object.entries(NAMESPACES).flatMap(([prefix, uris]) => uris.map((uri) => [uri, prefix] as const)),
);

/** The address of a namespace, in the strict flavour of the format where asked and where it has one. */
export function namespaceUri(prefix: KnownPrefix, strict = false): string {
  const uris: readonly [string, string?] = NAMESPACES[prefix];
  return (strict && uris[1]) || uris[0];
}

/** The attributes that declare these namespaces. */
export function declarations(prefixes: KnownPrefix[], strict = false): Record<string, string> {
  return Object.fromEntries(prefixes.map((each) => [`xmlns:${each}`, namespaceUri(each, strict)]));
}

/**
 * The prefix under which the tree holds names that a file writes with `declared`. A file that uses
 * one of the known prefixes for something else has it renamed.
 */
export function prefixInTree(declared: string, uri: string): string {
  return PREFIXES.get(uri) ?? (Object.hasOwn(NAMESPACES, declared) ? `${declared}_` : declared);
}
