import { openFixture, read } from "@kyr/inkwright-engine/testing/documents.ts";
import type { FixtureParts } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import type { DocxReadModel } from "../model.ts";
import { readModel } from "../read-model.ts";

/** The read model of a fixture, through the real engine. */
export async function modelOf(
  body: string | readonly string[],
  parts?: FixtureParts,
): Promise<DocxReadModel> {
  const document = await openFixture(body, parts);
  return readModel((callback) => read(document, callback));
}
