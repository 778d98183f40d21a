/*
 * Sets up the access to files for jobs, and for documents outside their folders. The map of
 * scratch folders is handed out together with the broker that reads it, so an entry added later
 * counts at the next lookup. The state and config folders of the harness decide where drafts and
 * job records lie and which secrets stay unreadable.
 */
import { homedir } from "node:os";
import { basename, join, resolve } from "node:path";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import { filesModeWorkdirMatcher } from "@kyr/harness/added-files.ts";
import { deniedReadPaths, KERNEL_PLACES, linuxSecretPaths } from "@kyr/harness/sandbox/manifest.ts";
import { realpathIfPresent } from "@kyr/node-kit/files.ts";
import { createExternalLinkOpener, createOutsideDocuments } from "../workspaces/external-links.ts";
import { createJobRegister } from "../workspaces/job-register.ts";
import { SAMPLE_AGREEMENT_NAME } from "../workspaces/sample-agreement.ts";
import { WordKeeper } from "../workspaces/word-keeper.ts";
import type { Base } from "./base.ts";

export type Workspaces = ReturnType<typeof composeWorkspaces>;

/** Access to files: inside the workspaces of jobs, and outside them. */
export function composeWorkspaces({ shell: { app, system }, harnessPaths, broadcast }: Base) {
  // Keys must be absolute, resolved paths, since scratchFor resolves a root before it looks here.
  const workspaceScratchByRoot = new Map<string, string>();
  const isLinkedRoot = filesModeWorkdirMatcher(harnessPaths.state.addedFilesDir);
  const { secretsDir } = harnessPaths.config;
  const home = homedir();
  const alsoDenyReadOutside = [...KERNEL_PLACES, ...linuxSecretPaths(home)];
  // Without a resources folder from the app, the one inside the app's own folder is used.
  const resources = app.resourcesFolder ?? join(app.appFolder, "resources");
  const wordKeeper = new WordKeeper(join(harnessPaths.state.sessionsDir, "drafts"), (change) =>
    broadcast({ type: "words-changed", ...change }),
  );
  // Handlers of "exit" run synchronously, so only what close does before it returns is sure to
  // happen.
  process.once("exit", () => wordKeeper.close());
  return {
    workspaceScratchByRoot,
    jobRegister: createJobRegister(harnessPaths.state.docbundlesDir),
    wordKeeper,
    isLinkedRoot,
    fsBroker: new FsBroker({
      isLinkedRoot,
      scratchFor(root) {
        const known = workspaceScratchByRoot.get(resolve(root));
        if (known !== undefined) return known;
        // Any other folder may be on a share that doesn't answer, so only a namesake is looked up.
        const hasNamesake = workspaceScratchByRoot
          .keys()
          .some((own) => basename(own) === basename(root));
        // With a key /work/birds, the root /link/birds shares the name "birds", so its real path
        // is looked up and may lead to the key. The root /link/owls gives undefined without
        // touching the disk.
        return hasNamesake ? workspaceScratchByRoot.get(realpathIfPresent(root) ?? "") : undefined;
      },
    }),
    outsideDocuments: createOutsideDocuments(() =>
      deniedReadPaths({ home, secretsDir, alsoDenyReadOutside }),
    ),
    openExternalLink: createExternalLinkOpener(system),
    sampleAgreementPath: join(resources, "samples", SAMPLE_AGREEMENT_NAME),
  };
}
