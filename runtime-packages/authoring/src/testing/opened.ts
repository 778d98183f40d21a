import { docxOf, type FixtureParts } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import type { AuthoringDocument } from "../document.ts";
import { openInEditor, testEngine } from "./engines.ts";

/** The two places in which a change can run. */
export const ROUTES = ["locally", "in the editor"] as const;

/** Opens a fixture so that its changes run in this place. */
export async function opened(
  body: string | readonly string[],
  parts: FixtureParts = {},
  route: (typeof ROUTES)[number] = "locally",
): Promise<AuthoringDocument> {
  const bytes = docxOf(body, parts);
  if (route === "locally") return testEngine().surface.open(bytes, { fileName: "a.docx" });
  const editor = await openInEditor(bytes);
  const engine = testEngine({
    canonicalise: async (path) => path,
    host: {
      liveDocument: async () => ({ kind: "inkwright", sessionId: "session" }),
      evaluate: (_, ...script) => editor.evaluate(...script),
    },
  });
  return engine.surface.open("/open/a.docx");
}

/** The text of each paragraph and cell that has an id, with its tracked changes marked. */
export async function textsOf(document: AuthoringDocument): Promise<string[]> {
  return (await addressedTexts(document)).map(({ text }) => text);
}

/** The id of the first paragraph or cell whose text holds these words. */
export async function idOf(document: AuthoringDocument, words: string): Promise<string> {
  return (await addressedTexts(document)).find(({ text }) => text.includes(words))!.id;
}

async function addressedTexts(document: AuthoringDocument) {
  const elements = await document.elementsNow();
  return elements.flatMap((element) => (element.kind === "table" ? element.cells : element));
}
