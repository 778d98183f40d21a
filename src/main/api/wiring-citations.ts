/*
 * Finds the blocks that citations point to and turns each lookup result into a place to show, with
 * a verdict on its claim where there is one to grade. Both methods get the job's root from the
 * context and look blocks up in the bundle of the document. The batch method also keeps a map of
 * passages for the length of one call: its own blocks go in first, then the other blocks that the
 * same sentences cite. Grading only reads that map, so it starts after both steps are done.
 * Results are matched to queries by position throughout.
 */
import { lookupBlocks, resolveBundlePath } from "@kyr/agent-runtime/citations/block-lookup.ts";
import type { BlockLookupResult } from "@kyr/agent-runtime/citations/located-block.ts";
import type { CitationResolution, GroundingQuery } from "@kyr/desktop-protocol/grounding.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { HarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import type { CitationSupportJudge } from "../citations/citation-support-judge.ts";
import type { CurrentCitationTextReader } from "../citations/current-citation-text.ts";
import type { SupportPassage } from "../citations/support-question.ts";
import { createDocumentReader, type DocumentReaderServices } from "./document-reader.ts";
import type { WiringContext } from "./wiring-context.ts";

/** What resolving and grading citations needs. */
export interface CitationServices extends DocumentReaderServices {
  harnessPaths: HarnessPaths;
  /** Asked only for a document that has changed since it was indexed. */
  currentCitationPageTexts: CurrentCitationTextReader;
  /** Resolves to undefined while no judge can be reached. */
  judgeCitationSupport: CitationSupportJudge;
}

type CitationMethods = Pick<DesktopApi, "resolveCitationBlock" | "resolveCitationBlocks">;

/** One result for each block id, in order. */
type BlockLookup = (docPath: string, blockIds: readonly string[]) => Promise<BlockLookupResult[]>;

/** The passage of each block that was looked up; undefined for one that has no text. */
type Passages = Map<string, SupportPassage | undefined>;

/** The desktop methods that find cited blocks and grade how well they support their claims. */
export function createCitationMethods(
  services: CitationServices,
  context: WiringContext,
): CitationMethods {
  const { fsBroker, currentCitationPageTexts, judgeCitationSupport: judge } = services;
  const { readDocumentFile } = createDocumentReader(services, context);

  function lookupBlocksIn(root: string): BlockLookup {
    return async (subpath, blockIds) => {
      // A path inside the root comes from the broker; when that rejects, the context is asked for
      // one outside it. If that rejects too, path is undefined and the lookup goes on with the
      // subpath as given, so an unresolvable document does not make the call fail here.
      const path = await fsBroker
        .resolve(root, subpath)
        .catch(() => context.outsidePath(root, subpath))
        .catch(() => undefined);
      const { docbundlesDir } = services.harnessPaths.state;
      // Only a path that one of the two steps above returned may lie outside the root. The bare
      // subpath is passed on without that permission.
      const allowExternal = path !== undefined;
      const bundle = resolveBundlePath(docbundlesDir, root, path ?? subpath, { allowExternal });
      // Callers pick results by position, so a document without a bundle still answers once for
      // each id: three ids give three misses.
      if (!bundle.ok) return blockIds.map(() => ({ ok: false, miss: "no-bundle" }));
      return lookupBlocks({
        ...bundle.value,
        blocks: blockIds.map((blockId) => ({ blockId })),
        // Passed as a function, so the document is not read from disk unless lookupBlocks calls
        // it.
        currentPageTexts: async () => {
          const { bytes } = await readDocumentFile(root, subpath);
          return currentCitationPageTexts(bytes, bundle.value.checkoutPath);
        },
      });
    };
  }

  return {
    async resolveCitationBlock(agentId, subpath, blockId) {
      const lookup = lookupBlocksIn(context.requireWorkspaceRoot(agentId));
      return citationResolution((await lookup(subpath, [blockId]))[0]!);
    },

    async resolveCitationBlocks(agentId, subpath, queries) {
      const lookup = lookupBlocksIn(context.requireWorkspaceRoot(agentId));
      const blockIds = queries.map(({ blockId }) => blockId);
      const found = await lookup(subpath, blockIds);
      // A block cited by several queries shares one entry: ids b1, b2, b1 leave two keys, and the
      // last result for b1 stays.
      const passages: Passages = new Map(passageEntries(subpath, blockIds, found));
      // Has to finish before grading: grade skips passages that are not in the map, so a sentence
      // would be judged on fewer passages than it cites.
      await addSentencePassages(passages, subpath, queries, lookup);
      return Promise.all(
        queries.map(async (query, place) => {
          const resolution = citationResolution(found[place]!);
          if (!resolution.ok) return resolution;
          // Spreading undefined adds no members, so a block without a verdict still returns its
          // plain resolution.
          return { ...resolution, ...(await grade(judge, passages, subpath, query)) };
        }),
      );
    },
  };
}

function citationResolution(found: BlockLookupResult): CitationResolution {
  if (!found.ok) return { ok: false, miss: found.miss };
  const { pageIndex, bounds, pointer, blockText, row, text, wholeText } = found.value;
  // Compared with undefined, so an empty blockText still counts as a place. The text of the whole
  // block is handed over as textOnPage only when there are no bounds, pointer or blockText.
  const hasPlace = (bounds ?? pointer ?? blockText) !== undefined;
  return {
    ok: true,
    pageIndex,
    rects: bounds
      ? [{ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height }]
      : [],
    ...(pointer !== undefined && { pointer }),
    ...(blockText !== undefined && { blockText }),
    ...(row !== undefined && { row }),
    ...(!hasPlace && wholeText !== undefined && { textOnPage: wholeText }),
    ...(text !== undefined && { passage: { text } }),
  };
}

function judgedPassage(docPath: string, found: BlockLookupResult): SupportPassage | undefined {
  // A found block without text yields undefined here, which later keeps it from being graded while
  // its place is still returned.
  if (!found.ok || found.value.wholeText === undefined) return undefined;
  const {
    wholeText,
    shownText = wholeText,
    opening,
    continues,
    pageIndex,
    pointer,
    blockText,
    revisions,
  } = found.value;
  // With the opening "Rent", the shown text "Due monthly" and continues set, this gives "Rent", a
  // line break and "Due monthly …". A missing or empty opening adds no blank line.
  const text = `${opening ? `${opening}\n` : ""}${shownText}${continues ? " …" : ""}`;
  // A Word document has no fixed pages.
  const hasPage = pointer === undefined && blockText === undefined;
  return { text, docPath, ...(hasPage && { pageIndex }), ...(revisions && { revisions }) };
}

function passageKey(docPath: string, blockId: string): string {
  // Encoding the pair as JSON keeps it unambiguous whatever characters the two parts contain. The
  // path is taken as written, so two spellings of one document make two keys.
  return JSON.stringify([docPath, blockId]);
}

function passageEntries(docPath: string, blockIds: string[], found: BlockLookupResult[]) {
  // Blocks without text are entered too, with undefined. So has() on the map tells whether a block
  // was looked up, and get() whether it can be judged.
  return blockIds.map(
    (blockId, place) =>
      [passageKey(docPath, blockId), judgedPassage(docPath, found[place]!)] as const,
  );
}

/** Adds the other passages that the graded sentences cite, with one lookup for each document. */
async function addSentencePassages(
  passages: Passages,
  subpath: string,
  queries: readonly GroundingQuery[],
  lookup: BlockLookup,
): Promise<void> {
  // Only queries that grade will judge, with a claim and a passage of their own, bring in the rest
  // of their sentence. Testing with has() avoids a second lookup of blocks already known to have
  // no text.
  const missing = queries
    .filter(({ claim, blockId }) => claim && passages.get(passageKey(subpath, blockId)))
    .flatMap(({ sentence = [] }) => sentence)
    .filter(({ docPath, blockId }) => !passages.has(passageKey(docPath, blockId)));
  const byDocument = Map.groupBy(missing, ({ docPath }) => docPath);
  // The lookups of the documents run side by side, and each writes only keys of its own document.
  // One that rejects fails the whole batch.
  await Promise.all(
    byDocument.entries().map(async ([docPath, citations]) => {
      const blockIds = [...new Set(citations.map(({ blockId }) => blockId))];
      const entries = passageEntries(docPath, blockIds, await lookup(docPath, blockIds));
      for (const [key, passage] of entries) passages.set(key, passage);
    }),
  );
}

/** The members that a verdict adds to a resolution; undefined when there is nothing to grade. */
async function grade(
  judge: CitationSupportJudge,
  passages: Passages,
  subpath: string,
  { blockId, claim, sentence = [] }: GroundingQuery,
) {
  const own = passages.get(passageKey(subpath, blockId));
  if (!claim || !own) return undefined;
  const cited = sentence.flatMap(
    (citation) => passages.get(passageKey(citation.docPath, citation.blockId)) ?? [],
  );
  // The comparison is by object identity, which works because both sides come from the same map.
  // If the sentence does not list the block itself, the block is judged alone.
  const judged = cited.includes(own) ? cited : [own];
  // The index tells the judge which passage is the query's own. For a sentence citing A, own and
  // C, where A has no text, judged is own and C, and the index is 0.
  const support = await judge(claim, judged, judged.indexOf(own));
  if (!support) return undefined;
  const isJoint = judged.length > 1 && "p" in support && support.relevance !== undefined;
  return { support, ...(isJoint && { judgedTogether: true as const }) };
}
