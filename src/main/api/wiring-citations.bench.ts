/*
 * Measures whether looking up many citations in one call costs much more than looking up one. It
 * indexes a single large document in a temporary folder, wires the citation methods to it, and
 * compares thirty queries with one. Reading the index anew for each query would show up as a large
 * ratio.
 */
import { canonicalise } from "@kyr/agent-protocol/live-document-paths.ts";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import { indexDocument } from "@kyr/agent-runtime/testing/indexed-document.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { createDiskRevisions } from "../live-documents/disk-revisions.ts";
import { createOutsideDocuments } from "../workspaces/external-links.ts";
import { createJobRegister } from "../workspaces/job-register.ts";
import { createCitationMethods } from "./wiring-citations.ts";
import { createWiringContext } from "./wiring-context.ts";

const harnessPaths = resolveHarnessPaths({ VELTRANE_HARNESS_HOME: temporaryFolder() });
const services = {
  harnessPaths,
  jobRegister: createJobRegister(harnessPaths.state.docbundlesDir),
  fsBroker: new FsBroker({ isLinkedRoot: () => false, scratchFor: () => undefined }),
  outsideDocuments: createOutsideDocuments(() => []),
  diskRevisions: createDiskRevisions(canonicalise),
};
const context = createWiringContext(services);
const root = temporaryFolder();
context.workspaceRootByAgent.set("job", root);
/**
 * Sixteen blocks share a page: block 33 gets 33 >> 4 = 2, and the last, 2999, gets 187. The ids
 * all have eight digits.
 */
const blocks = Array.from({ length: 3000 }, (_, index) => ({
  id: String(10_000_000 + index),
  page: { pageIndex: index >> 4 },
  bounds: { x: 72, y: 100, width: 400, height: 60 },
  text: `Paragraph ${index} of the agreement. `.repeat(12),
}));
await indexDocument(services.harnessPaths.state.docbundlesDir, root, "a.pdf", blocks);

const api = createCitationMethods(
  {
    ...services,
    currentCitationPageTexts: async () => undefined,
    // No query carries a claim, so what is timed is the lookup and not a judgement.
    judgeCitationSupport: async () => undefined,
  },
  context,
);
async function locate(count: number): Promise<void> {
  // Takes every hundredth block, so thirty queries reach from block 0 to block 2900, on page 181.
  const queries = Array.from({ length: count }, (_, index) => ({
    blockId: blocks[index * 100]!.id,
  }));
  const found = await api.resolveCitationBlocks("job", "a.pdf", queries);
  // A miss could be quicker than a hit and would make the timing meaningless.
  if (!found.every(({ ok }) => ok)) throw new Error("A citation was not found.");
}

await compare({
  name: "locating thirty citations in one document, against one",
  limit: 2,
  rounds: 51,
  subject: () => locate(30),
  baseline: () => locate(1),
});
