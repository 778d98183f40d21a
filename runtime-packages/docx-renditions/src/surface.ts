import { segmentText } from "@kyr/docx-model/inline.ts";
import {
  type Block,
  type DocxReadModel,
  mergeSegments,
  type ParagraphBlock,
  type TableBlock,
} from "@kyr/docx-model/model.ts";

/** What a citation of a block quotes, and the body paragraphs on which its highlight lands. */
export interface TextSurface extends Fragment {
  kind: "paragraph" | "table" | "cell";
}

interface Fragment {
  /** Without change markup: inserted and deleted text both stand as they are. */
  text: string;
  /** In reading order, each with the length of its plain text. */
  paragraphs: { pointer: string; length: number }[];
}

/** The surface of every paragraph, table and cell by pointer. A note lands on the paragraph that references it. */
export function textSurfaces(model: DocxReadModel): Map<string, TextSurface> {
  const surfaces = new Map<string, TextSurface>();

  function visit(blocks: readonly Block[], landing?: Fragment["paragraphs"]): void {
    const set = (pointer: string, kind: TextSurface["kind"], { text, paragraphs }: Fragment) =>
      surfaces.set(pointer, { kind, text, paragraphs: landing ?? paragraphs });
    for (const block of blocks) {
      if (block.kind === "paragraph") {
        set(block.pointer, "paragraph", paragraphFragment(block));
        continue;
      }
      const cells = block.rows.flatMap((row) => row.cells);
      const fragments = cells.map((cell) => blocksFragment(cell.blocks, "\n"));
      set(block.pointer, "table", joined(fragments, "\t"));
      for (const [at, cell] of cells.entries()) {
        set(cell.pointer, "cell", fragments[at]!);
        visit(cell.blocks, landing);
      }
    }
  }

  visit(model.body);
  for (const { kind, index, anchor, blocks } of model.notes) {
    const landing = surfaces.get(anchor)?.paragraphs;
    if (!landing) {
      throw new Error(`note ${kind} ${index} references ${anchor}, which the body does not hold`);
    }
    visit(blocks, landing);
  }
  return surfaces;
}

function paragraphFragment({ segments, pointer, length }: ParagraphBlock): Fragment {
  const texts = mergeSegments(segments).map((segment) => segmentText(segment, "plain"));
  return { text: texts.join(""), paragraphs: [{ pointer, length }] };
}

function blocksFragment(blocks: readonly Block[], separator: string): Fragment {
  const parts = blocks.map((block) =>
    block.kind === "paragraph" ? paragraphFragment(block) : nestedTable(block),
  );
  return joined(parts, separator);
}

function nestedTable(table: TableBlock): Fragment {
  const rows = table.rows.map((row) => {
    const cells = row.cells.map((cell) => blocksFragment(cell.blocks, " "));
    return joined(cells, " | ", false);
  });
  const { text, paragraphs } = joined(rows, "; ", false);
  return { text: `[table: ${text}]`, paragraphs };
}

function joined(parts: readonly Fragment[], separator: string, skipEmpty = true): Fragment {
  const texts = parts.map(({ text }) => text).filter((text) => !skipEmpty || text !== "");
  return { text: texts.join(separator), paragraphs: parts.flatMap((part) => part.paragraphs) };
}
