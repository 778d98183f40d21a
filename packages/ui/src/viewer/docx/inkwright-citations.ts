import type { CitationTarget } from "@kyr/desktop-protocol/records.ts";
import { readModel } from "@kyr/docx-model/read-model.ts";
import { textSurfaces } from "@kyr/docx-renditions/surface.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import { draftReader } from "./inkwright-drafts.ts";
import type { DocumentLocation, InkwrightEditor, VisualHighlight } from "./inkwright-engine.ts";
import { type CitedBlock, placeCitation } from "./inkwright-placement.ts";
import { createDocumentLocation } from "./inkwright-sdk.ts";

const HIGHLIGHT_RETRY_INTERVAL_MS = 250;
const HIGHLIGHT_RETRY_ATTEMPTS = 24;

/** The highlight of the other cited passages. The active one gets the engine's own highlight. */
const FAINT_HIGHLIGHT = { color: "#FFD600", opacity: 0.14 };

/** How much of a block's text names it in an error. */
const LABEL_LENGTH = 80;

interface PlacedPassage {
  isActive: boolean;
  label: string;
  location: DocumentLocation;
  hasRange: boolean;
}

/** Shows citations in a Word editor, one request at a time. `whenLoaded` waits for its first load. */
export function inkwrightCitations(
  editor: Pick<InkwrightEditor, "currentDocument" | "navigateTo" | "addVisualHighlight">,
  docPath: string,
  whenLoaded: () => Promise<void>,
  createLocation = createDocumentLocation,
  sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms)),
) {
  const queue = new KeyedQueue();
  const shown: VisualHighlight[] = [];
  let isDestroyed = false;

  function assertAlive(): void {
    if (isDestroyed) throw new Error(`cannot show a citation in destroyed ${docPath}`);
  }

  function clear(): void {
    for (const highlight of shown.splice(0)) highlight.remove();
  }

  function refusal(verb: string, reason: string, { label }: PlacedPassage): Error {
    return new Error(`could not ${verb} the cited passage in ${docPath} (${reason}): ${label}`);
  }

  /** Only the active passage has to be in the document. The others may have been changed or removed since. */
  async function place(citations: CitedBlock[], active?: CitedBlock): Promise<PlacedPassage[]> {
    const document = editor.currentDocument();
    const surfaces = textSurfaces(await readModel(draftReader(document)));
    const saved = await document.saveDocument({ withoutPictures: true });
    const passages = await Promise.all(
      citations.map(async (cited) => {
        const isActive = cited === active;
        const label = cited.pointer ?? `"${cited.blockText?.slice(0, LABEL_LENGTH)}"`;
        const placement = placeCitation(surfaces, cited);
        if (!placement) {
          if (isActive) throw new Error(`the cited passage is not in ${docPath}: ${label}`);
          return [];
        }
        const location = await createLocation(saved, placement);
        return [{ isActive, label, location, hasRange: "range" in placement }];
      }),
    );
    return passages.flat();
  }

  async function highlight(passage: PlacedPassage): Promise<void> {
    const style = passage.isActive ? undefined : FAINT_HIGHLIGHT;
    for (let retries = 0; ; retries++) {
      const outcome = await editor.addVisualHighlight(passage.location, style);
      if (outcome.ok) {
        shown.push(outcome.highlight);
        return assertAlive();
      }
      if (outcome.reason !== "unsupported-location" || retries === HIGHLIGHT_RETRY_ATTEMPTS) {
        throw refusal("highlight", outcome.reason, passage);
      }
      await sleep(HIGHLIGHT_RETRY_INTERVAL_MS);
      assertAlive();
    }
  }

  async function show(target: CitationTarget): Promise<void> {
    assertAlive();
    const { citations, activeIndex } = target.marks ?? { citations: [target], activeIndex: 0 };
    const located = citations.filter((each) => (each.pointer ?? each.blockText) !== undefined);
    if (located.length === 0) return;
    await whenLoaded();
    assertAlive();
    const passages = await place(located, citations[activeIndex]);
    assertAlive();
    const active = passages.find(({ isActive }) => isActive);
    if (active && !target.keepsPlace) {
      const outcome = await editor.navigateTo(active.location);
      if (!outcome.ok) throw refusal("navigate to", outcome.reason, active);
    }
    assertAlive();
    clear();
    try {
      for (const passage of passages) if (passage.hasRange) await highlight(passage);
    } catch (error) {
      clear();
      throw error;
    }
  }

  return {
    /** Moves to the active citation, unless the target keeps the place, and replaces the highlights. */
    show: (target: CitationTarget) => queue.run("citation", () => show(target)),
    /** Removes every highlight. */
    clear,
    /** Removes every highlight, and makes running and later requests fail. */
    destroy(): void {
      isDestroyed = true;
      clear();
    },
  };
}
