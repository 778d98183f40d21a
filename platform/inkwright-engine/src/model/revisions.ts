import { type PackageState, partXml } from "../package/package.ts";
import { cached, child, descendants, elementsOf, type XmlElement } from "../xml/tree.ts";
import type { Anchor } from "./anchors.ts";
import { blocksOf, cellsOf, continuesMerge, paragraphsOf, sectionOf } from "./blocks.ts";
import { textBoxesOf } from "./drawings.ts";
import { withMoves } from "./moves.ts";
import {
  bodyOf,
  relatedPart,
  relatedXml,
  type StoryKind,
  type StoryPart,
  storyPartsOf,
} from "./parts.ts";
import {
  deletionOf,
  isDeletionMark,
  isFormula,
  isInsertionMark,
  type Piece,
  piecesOf,
  plainTextOf,
} from "./pieces.ts";
import { markPropertiesOf, propertyValue, switchOf } from "./properties.ts";
import { styleSheetOf } from "./styles.ts";
import { timeOf } from "./times.ts";
import { type TrackedControl, trackedControlsIn } from "./tracked-controls.ts";

/** What a tracked change does. */
export type RevisionType =
  | "insertion"
  | "deletion"
  | "run-properties-change"
  | "paragraph-properties-change"
  | "numbering-change"
  | "table-cell-insertion"
  | "table-cell-deletion"
  | "table-cell-merge"
  | "table-cell-properties-change"
  | "table-properties-change"
  | "table-grid-change"
  | "section-properties-change";

/**
 * A tracked change: a stretch of neighbouring marks of one type, author and date in one paragraph,
 * a row with the like marks inside it, or one change of properties.
 */
export interface Revision {
  /** The `w:id` of its first mark, unless an earlier change has that too. Unique in its document. */
  readonly id: string;
  readonly type: RevisionType;
  readonly author: string | null;
  /** See `timeOf`. */
  readonly date: string | null;
  readonly story: StoryKind;
  /** The text that it concerns. An insertion leaves out what was deleted from it since. */
  readonly preview: string;
  /** Paragraph marks, rows and cells have no anchor; changes of block properties have an empty one. */
  readonly anchors: readonly Anchor[];
  /** The elements that record it. */
  readonly marks: readonly XmlElement[];
  /** The paragraph in which it begins, of those that are shown. */
  readonly paragraph: XmlElement | undefined;
  /** What it concerns besides text. A content control is inserted or deleted without its content. */
  readonly scope: "text" | "paragraph" | "row" | "control" | "style";
  /** The content control that it inserts or deletes. */
  readonly control?: XmlElement;
  /** Set when it inserts or deletes a paragraph mark, a row or a cell. */
  readonly holder?: Holder;
  /** The same for all revisions that move text together. They are decided as one. */
  readonly move?: string;
}

/** A paragraph, or a row or cell identified by a paragraph directly in the (first) cell. */
interface Holder {
  readonly kind: "paragraph" | "row" | "cell";
  readonly paragraph: XmlElement;
  /** All that are in it. */
  readonly paragraphs: readonly XmlElement[];
}

/** A revision that is still being read. */
type OpenRevision = { -readonly [Key in keyof Revision]: Revision[Key] };

const TYPES = new Map<string, RevisionType>([
  ["w:ins", "insertion"],
  ["w:moveTo", "insertion"],
  ["w:del", "deletion"],
  ["w:moveFrom", "deletion"],
  ["w:rPrChange", "run-properties-change"],
  ["w:pPrChange", "paragraph-properties-change"],
  ["w:numberingChange", "numbering-change"],
  ["w:customXmlInsRangeStart", "insertion"],
  ["w:customXmlDelRangeStart", "deletion"],
  ["w:cellIns", "table-cell-insertion"],
  ["w:cellDel", "table-cell-deletion"],
  ["w:cellMerge", "table-cell-merge"],
  ["w:tcPrChange", "table-cell-properties-change"],
  ["w:tblPrChange", "table-properties-change"],
  ["w:trPrChange", "table-properties-change"],
  ["w:tblPrExChange", "table-properties-change"],
  ["w:tblGridChange", "table-grid-change"],
  ["w:sectPrChange", "section-properties-change"],
]);

const TABLE_PROPERTIES = new Set(["w:tblPr", "w:tblGrid", "w:tblPrEx", "w:trPr", "w:tcPr"]);
const NONE: readonly Revision[] = [];

/** The parts that hold tracked changes: those with text, then the definitions of styles. */
export function trackedPartsOf(state: PackageState): Pick<StoryPart, "name" | "root">[] {
  const name = relatedPart(state, "styles");
  const root = partXml(state, name);
  return [...storyPartsOf(state), ...(name && root ? [{ name, root }] : [])];
}

/** Whether the file asks programs to track what is changed in it. */
export function asksForTracking(state: PackageState): boolean {
  return switchOf(child(relatedXml(state, "settings"), "w:trackRevisions")) === true;
}

/** The tracked changes of all stories, those of the body first, and of style definitions. */
export const revisionsOf = cached((state: PackageState): readonly Revision[] => {
  const all = storyPartsOf(state).flatMap(({ kind, root }) =>
    kind === "body" ? revisionsIn(root) : revisionsIn(root).map((each) => inStory(each, kind)),
  );
  const body = bodyOf(state);
  const sectionChange = child(child(body, "w:sectPr"), "w:sectPrChange");
  if (sectionChange) all.push(propertyRevision(sectionChange, paragraphsOf(body).at(-1)));
  for (const { element } of styleSheetOf(state).all) all.push(...styleRevisions(element));
  return withMoves(
    withDistinctIds(all),
    storyPartsOf(state).map(({ root }) => root),
  );
});

/**
 * Some programs write one `w:id` on several changes, or none at all. The first change keeps it, and
 * the others get the lowest numbers that no mark has, which later edits leave free.
 */
function withDistinctIds(revisions: readonly Revision[]): readonly Revision[] {
  const taken = new Set<string>();
  const repeated = new Set<Revision>();
  for (const revision of revisions) {
    if (revision.id === "" || taken.has(revision.id)) repeated.add(revision);
    taken.add(revision.id);
  }
  if (repeated.size === 0) return revisions;
  for (const { marks } of revisions) for (const mark of marks) taken.add(idOf(mark));
  let free = 0;
  return revisions.map((revision) => {
    if (!repeated.has(revision)) return revision;
    while (taken.has(String(free))) free++;
    return { ...revision, id: String(free++) };
  });
}

/** The tracked changes under an element, as if it stood in the body. */
export const revisionsIn = cached((parent: XmlElement): readonly Revision[] => {
  if (parent.name === "w:p") return holdsMark(parent) ? paragraphRevisions(parent) : NONE;
  let found = trackedControlsIn(parent).map((each) =>
    controlRevision(each, paragraphsOf(each.control)[0]),
  );
  for (const node of parent.children) {
    if (typeof node === "string") continue;
    if (TABLE_PROPERTIES.has(node.name)) {
      for (const mark of elementsOf(node).filter(isMark)) found.push(tableRevision(mark, parent));
    } else if (node.children.length > 0 && node.name !== "w:sectPr" && node.name !== "w:sdtPr") {
      if (isMark(node)) found.push(tableRevision(node, node));
      for (const revision of revisionsIn(node)) found.push(revision);
    }
  }
  if (parent.name === "w:tr") found = absorbedByRow(parent, found);
  return found.length > 0 ? found : NONE;
});

function isMark({ name }: XmlElement): boolean {
  return TYPES.has(name);
}

/** Most paragraphs hold none, and needn't be taken apart into their pieces. */
function holdsMark({ children }: XmlElement): boolean {
  return children.some((node) => typeof node !== "string" && (isMark(node) || holdsMark(node)));
}

function inStory(revision: Revision, story: StoryKind): Revision {
  return { ...revision, story };
}

function idOf({ attributes }: XmlElement): string {
  return attributes["w:id"] ?? "";
}

function begin(mark: XmlElement, paragraph: XmlElement | undefined): OpenRevision {
  return {
    id: idOf(mark),
    type: TYPES.get(mark.name)!,
    author: mark.attributes["w:author"] || null,
    date: timeOf(mark),
    story: "body",
    preview: "",
    anchors: [],
    marks: [mark],
    paragraph,
    scope: "text",
  };
}

/** The anchor is empty, so that editing the paragraph's text doesn't count as changing this revision. */
function propertyRevision(mark: XmlElement, paragraph: XmlElement | undefined): Revision {
  return { ...begin(mark, paragraph), anchors: paragraph ? [{ paragraph, begin: 0, end: 0 }] : [] };
}

function tableRevision(mark: XmlElement, owner: XmlElement): Revision {
  const isRow = owner.name === "w:tr";
  const cells = isRow ? cellsOf(owner) : [owner];
  const shown = cells.find((cell) => !continuesMerge(cell)) ?? owner;
  const revision = begin(mark, paragraphsOf(shown)[0]);
  if (!/(insertion|deletion)$/.test(revision.type))
    return propertyRevision(mark, revision.paragraph);
  const textOfCell = (cell: XmlElement) =>
    paragraphsOf(cell)
      .map((each) => previewOf(piecesOf(each), revision.type))
      .join("\n");
  const preview = cells.map(textOfCell).join("\t");
  const paragraph =
    cells[0]?.name === "w:tc" && blocksOf(cells[0]).find(({ name }) => name === "w:p");
  return {
    ...revision,
    preview,
    scope: isRow ? "row" : "paragraph",
    ...(paragraph && {
      holder: { kind: isRow ? "row" : "cell", paragraph, paragraphs: paragraphsOf(owner) },
    }),
  };
}

/** It has no text of its own, because editing the control's text doesn't change this revision. */
function controlRevision(
  { control, marks }: TrackedControl,
  paragraph: XmlElement | undefined,
): Revision {
  return { ...begin(marks[0]!, paragraph), marks, control, scope: "control" };
}

/** What one author changed in a style at one time is one revision. */
const styleRevisions = cached((style: XmlElement): readonly Revision[] => {
  const marks = descendants(style, isMark);
  const preview = propertyValue(style, "w:name") ?? "";
  const byMaker = Map.groupBy(
    marks,
    ({ attributes }) => `${attributes["w:author"]}\n${attributes["w:date"]}`,
  );
  return [...byMaker.values()].map((alike) => ({
    ...begin(alike[0]!, undefined),
    type: "paragraph-properties-change",
    marks: alike,
    scope: "style",
    preview,
  }));
});

/** The revision of an inserted or deleted row includes the matching marks of the row's content. */
function absorbedByRow(row: XmlElement, revisions: readonly Revision[]): Revision[] {
  const ownMarks = elementsOf(child(row, "w:trPr"));
  const own: OpenRevision[] = [];
  const others: Revision[] = [];
  for (const revision of revisions) {
    const absorbing = own.find((each) => isLike(each, revision));
    if (absorbing) absorbing.marks = [...absorbing.marks, ...revision.marks];
    else if (revision.scope === "row" && ownMarks.includes(revision.marks[0]!))
      own.push({ ...revision });
    else others.push(revision);
  }
  return [...own, ...others];
}

function isLike(a: Revision, b: Revision): boolean {
  const [date, other] = [a, b].map(({ marks }) => marks[0]!.attributes["w:date"]);
  return a.type === b.type && a.author === b.author && date === other;
}

function previewOf(pieces: readonly Piece[], type: RevisionType): string {
  const shown = type.endsWith("insertion") ? pieces.filter((piece) => !deletionOf(piece)) : pieces;
  return shown.map(({ text }) => text).join("");
}

function paragraphRevisions(paragraph: XmlElement): readonly Revision[] {
  const found: Revision[] = [];
  let open: OpenRevision[] = [];

  /**
   * Extends the ranges that these marks belong to. A piece with width ends all other ranges. An empty run
   * begins none: some programs insert one with each comment, and there is nothing to decide about it.
   */
  function step(marks: readonly XmlElement[], piece: Piece | null) {
    const continued = marks.flatMap((mark) => {
      const fresh = begin(mark, paragraph);
      const stretch = open.find((each) => isLike(each, fresh)) ?? fresh;
      if (stretch === fresh) {
        if (piece && isEmptyRun(piece)) return [];
        found.push(fresh);
        open.push(fresh);
      } else if (!stretch.marks.includes(mark)) stretch.marks = [...stretch.marks, mark];
      return stretch;
    });
    for (const stretch of new Set(continued)) extend(stretch, paragraph, piece);
    if (piece?.text) open = continued;
  }

  for (const piece of piecesOf(paragraph)) {
    const marks = marksOf(piece);
    if (marks.length > 0 || open.length > 0) step(marks, piece);
    if (piece.type !== "shape") continue;
    for (const box of textBoxesOf(piece.element)) {
      found.push(...revisionsIn(box).map((each) => inStory(each, "textbox")));
    }
  }
  for (const parent of inlineParentsOf(paragraph))
    found.push(...trackedControlsIn(parent).map((each) => controlRevision(each, paragraph)));
  const properties = child(paragraph, "w:pPr");
  if (properties) {
    step(elementsOf(markPropertiesOf(paragraph)).filter(isMark), null);
    found.push(...propertyRevisions(paragraph, properties));
  }
  return found.length > 0 ? found : NONE;
}

/** The paragraph, and what in it holds content controls. */
function inlineParentsOf(paragraph: XmlElement): Iterable<XmlElement> {
  const wrappers = new Set(piecesOf(paragraph).flatMap((piece) => piece.wrappers));
  if (!wrappers.values().some(({ name }) => name === "w:sdt")) return [];
  return [paragraph, ...wrappers.values().map((each) => child(each, "w:sdtContent") ?? each)];
}

function isEmptyRun({ element }: Piece): boolean {
  return element.name === "w:r";
}

function marksOf(piece: Piece): XmlElement[] {
  const marks = piece.wrappers.filter(isMark);
  const restyle = restyleOf(piece.run ?? piece.element);
  if (restyle) marks.push(restyle);
  if (isInsertionMark(piece.element) || isDeletionMark(piece.element)) marks.push(piece.element);
  if (isFormula(piece)) marks.push(...marksInside(piece.element));
  return marks;
}

/** Cached, because a long listing can be a single run of many pieces. */
const restyleOf = cached(
  (run: XmlElement): XmlElement | null => child(child(run, "w:rPr"), "w:rPrChange") ?? null,
);

function marksInside(parent: XmlElement): XmlElement[] {
  return descendants(parent, isMark).flatMap((mark) => [mark, ...marksInside(mark)]);
}

/** Adds a piece to a stretch; `null` stands for the paragraph mark. */
function extend(stretch: OpenRevision, paragraph: XmlElement, piece: Piece | null): void {
  const isRestyle = stretch.type === "run-properties-change";
  const first = stretch.anchors[0];
  if (!piece && !isRestyle) {
    stretch.scope = "paragraph";
    stretch.holder = { kind: "paragraph", paragraph, paragraphs: [paragraph] };
  } else if (piece?.text || isRestyle) {
    const end = piece?.end ?? plainTextOf(paragraph).length;
    stretch.anchors = [{ paragraph, begin: first?.begin ?? piece?.begin ?? end, end }];
    if (piece) stretch.preview += previewOf([piece], stretch.type);
  }
}

function propertyRevisions(paragraph: XmlElement, properties: XmlElement): Revision[] {
  const numbering = elementsOf(child(properties, "w:numPr")).filter(isMark);
  const others = [child(properties, "w:pPrChange"), child(sectionOf(paragraph), "w:sectPrChange")];
  return [
    ...numbering.map((mark) => ({
      ...propertyRevision(mark, paragraph),
      type: "numbering-change" as const,
    })),
    ...others.flatMap((mark) => (mark ? propertyRevision(mark, paragraph) : [])),
  ];
}
