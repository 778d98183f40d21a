/*
 * Puts together what one job's agent works with: its tools, its instructions, the MCP servers and
 * the limits on the files it may read and write. `createEquipper` builds the tools and the state
 * they share once, and returns hooks that refresh the rest: `equip` starts a turn, `onRequest`
 * tells the shared state which tool results the model sees, and `onFailedReply` passes on refusals
 * over credit. The environment decides the extent: without a live host there are no canvas tools
 * or Word editors, and only unsafe mode brings commands. `jobFiles` works out the denied places
 * from resolved paths, so that links and plain paths compare alike.
 */
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { isFilesModeWorkdir } from "@kyr/harness/added-files.ts";
import { ZADUVODO_API_KEY_ENV } from "@kyr/harness/llm/vud-client.ts";
import type { UrlGuard } from "@kyr/harness/mcp/url-guard.ts";
import { deniedReadPaths, linuxSecretPaths } from "@kyr/harness/sandbox/manifest.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { isInside, realpathDeepest } from "@kyr/node-kit/files.ts";
import {
  type HarnessPaths,
  LIVE_DOC_RUNTIME_ENV,
  resolveUserSkillsDir,
} from "@kyr/runtime-contract/harness-paths.ts";

import { defaultTavriCredentialsPath } from "@kyr/tavri-auth/credentials.ts";
import { reportDiagnostic } from "./app/diagnostics.ts";
import { LiveHost } from "./app/live-host.ts";
import { OpenDocuments } from "./app/open-documents.ts";
import { PdfAccess } from "./app/pdf-access.ts";
import { Permissions } from "./app/permissions.ts";
import type { Questions } from "./app/questions.ts";
import { wordEditors } from "./app/word-editors.ts";
import { documentThreads } from "./documents/document-threads.ts";
import { JobFiles } from "./documents/job-files.ts";
import { DocumentLibrary } from "./documents/library.ts";
import { WORD_MODULE } from "./documents/thread-modules.ts";
import { creditRefusalOf } from "./model/provider-errors.ts";
import { askTool } from "./tools/ask-tool.ts";
import { canvasTools } from "./tools/canvas-tools.ts";
import { commandTool } from "./tools/command-tool.ts";
import { copyTool } from "./tools/copy-tool.ts";
import { Insertions } from "./tools/insertions.ts";
import { KnownTexts } from "./tools/known-texts.ts";
import { McpServers } from "./tools/mcp-servers.ts";
import { pdfTools } from "./tools/pdf-tools.ts";
import { readTool } from "./tools/read-tool.ts";
import { searchTools } from "./tools/search-tools.ts";
import { WordAccess } from "./tools/word-access.ts";
import type { WordThreads } from "./tools/word-thread.ts";
import { wordTools } from "./tools/word-tools.ts";
import { writeTools } from "./tools/write-tools.ts";
import type { Equipper } from "./turn/job-agent.ts";
import { findSkills } from "./turn/skills.ts";
import { systemPrompt } from "./turn/system-prompt.ts";

export interface Workplace {
  /**
   * Also names the job's own folder below the scratch directory.
   */
  jobId: string;
  /** The job's folder. */
  folder: string;
  paths: HarnessPaths;
  /**
   * Decides the mode and the live host, and supplies several of the denied paths. Commands get a
   * reduced copy of it.
   */
  environment: Environment;
  /** Checks the address of an MCP server before anything is sent there. */
  validateMcpUrl: UrlGuard;
}

/** Gives the agent its tools and instructions, as the app's environment allows them. */
export function createEquipper(workplace: Workplace, questions: Questions): Equipper {
  const { folder, paths, environment } = workplace;
  // Only the exact value "1" counts; "true" leaves the job confined. The flag reaches the file
  // rules, the permissions, the tool list and the prompt, which have to agree with each other.
  const isUnconfined = environment.VELTRANE_UNSAFE_MODE === "1";
  const files = jobFiles(workplace, isUnconfined);
  // Undefined when the environment names no host, hence the optional calls below.
  const host = LiveHost.from(environment);
  const openDocuments = new OpenDocuments(host);
  const runtimeDir = environment[LIVE_DOC_RUNTIME_ENV];
  const library = new DocumentLibrary({
    workdir: folder,
    docbundlesRoot: paths.state.docbundlesDir,
    runtimeDir,
    // The report is not awaited, so its failure is caught here; otherwise it would surface as an
    // unhandled rejection.
    reportProgress: (report) =>
      host?.callAsJob("documentIndexReport", { report }).catch(logFailure),
  });
  // Begins before the first question. Whatever fails here fails again when it searches.
  files
    .toRead(".")
    .then((root) => library.prepare(files.walk(root)))
    .catch(() => {});
  const threads: WordThreads = documentThreads(WORD_MODULE, runtimeDir);
  const editors = host && wordEditors(host, openDocuments);
  // One instance serves the reading tool, the writing tools and `onRequest`. That is how a write
  // can tell whether the agent has seen the text that it would replace.
  const knownTexts = new KnownTexts();
  const insertions = new Insertions();
  // In unsafe mode it gets no `questions`, and so no way to ask the person.
  const permissions = new Permissions(isUnconfined ? undefined : questions);
  // Built once and handed out again on each turn, so whatever the tools and their shared objects
  // remember lasts as long as the job.
  const tools = [
    readTool(files, library, openDocuments, knownTexts),
    ...searchTools(files, library),
    ...writeTools(files, openDocuments, knownTexts, permissions),
    ...pdfTools(files, new PdfAccess(host, openDocuments), environment.VELTRANE_DOC_AUTHOR),
    ...wordTools(new WordAccess({ files, openDocuments, library, editors, threads }), insertions),
    copyTool(files, openDocuments),
    askTool(questions),
    ...(host ? canvasTools(files, host, openDocuments, environment.VELTRANE_DOC_AUTHOR) : []),
    ...(isUnconfined ? [commandTool(folder, commandEnvironment(environment))] : []),
  ];
  // Shares `permissions` with the writing tools, so both follow the same mode.
  const mcpServers = new McpServers({
    configFile: paths.config.mcpConfigFile,
    secretsDir: paths.config.secretsDir,
    validateUrl: workplace.validateMcpUrl,
    onSkipped: (reason, serverNames) =>
      reportDiagnostic({ kind: "mcp-skipped", reason, serverNames }),
    permissions,
  });
  const { packageSelectionFile } = paths.config;
  // A function and not a value: each turn calls `findSkills` and `systemPrompt` again instead of
  // keeping the text from the job's start.
  const prompt = async () =>
    systemPrompt({
      folder: files.root,
      scratch: files.scratch,
      hasLinksOnly: files.hasLinksOnly,
      hasCanvas: host !== undefined,
      hasCommands: isUnconfined,
      skills: await findSkills({ folder, environment, packageSelectionFile }),
      systemPromptFile: paths.config.systemPromptFile,
      instructionsFile: paths.config.agentsFile,
    });
  return {
    async close() {
      // The three close side by side. If one fails, the promise rejects at once, while the others
      // still run to their end.
      await Promise.all([library.close(), threads.close(), mcpServers.close()]);
    },
    async equip(askedAt) {
      // Files and host learn of the new turn before the prompt and the server tools are prepared
      // for it.
      files.beginTurn();
      host?.beginTurn(askedAt);
      const [systemPrompt, serverTools] = await Promise.all([prompt(), mcpServers.tools()]);
      return { systemPrompt, tools, serverTools };
    },
    onRequest(toolTexts) {
      // Replaces what counts as seen with the results that this request carries. A read that a
      // summary or a step back has removed therefore no longer entitles the agent to overwrite the
      // text.
      knownTexts.setInView(toolTexts);
      insertions.beginReply(toolTexts);
    },
    onFailedReply(reply) {
      // Undefined for failures of any other kind, which are not reported to the app from here.
      const refusal = creditRefusalOf(reply);
      if (refusal) host?.callAsJob("creditRefusalReport", { refusal }).catch(logFailure);
    },
  };
}

/**
 * The environment for commands, without the person's saved key, because their output goes to the
 * chat and the model.
 */
function commandEnvironment(environment: Environment): Environment {
  // Copies all variables but this one; the job's own environment keeps the key.
  const { [ZADUVODO_API_KEY_ENV]: _, ...others } = environment;
  return others;
}

/** A failed report is only logged: the agent's work doesn't depend on it. */
function logFailure(error: unknown): void {
  console.error(`The app did not take a report: ${describeError(error)}`);
}

/** Folders in the home directory that are not hidden, but hold programs or their settings. */
const PROGRAM_PLACES = ["Library/Application Support", "Library/LaunchAgents"];

function jobFiles({ jobId, folder, paths, environment }: Workplace, isUnconfined: boolean) {
  const hasLinksOnly = isFilesModeWorkdir(folder, paths.state.addedFilesDir);
  // True only for a direct child: with workspaces in `/s/jobs`, the folder `/s/jobs/a` is managed,
  // but `/s/jobs/a/b` is not.
  const isManaged = dirname(resolve(folder)) === resolve(paths.state.jobWorkspacesDir);
  const { VELTRANE_TAVRI_CREDENTIALS_PATH: credentials, VELTRANE_ALSO_DENY_WRITE: sandboxFile } =
    environment;
  const home = homedir();
  // Used only to compare places. `JobFiles` gets the folder as it was given.
  const root = realpathDeepest(resolve(folder));
  // An empty variable counts as unset, which is why this is `||` and not `??`.
  const dataHome = environment.XDG_DATA_HOME || join(home, ".local", "share");
  // Jobs with links only and jobs in a managed workspace get a scratch folder; one in another
  // folder has none.
  const scratch = hasLinksOnly || isManaged ? join(paths.state.scratchDir, jobId) : undefined;
  const ownFolders = realPaths([root, scratch]);
  // A place of the app that contains the job's root or scratch folder is left out of the denied
  // reads, because denying it would shut the agent out of its own files. The same goes for writes
  // to program places around the root. The app's settings and the person's skills stay closed to
  // writes in any case.
  return new JobFiles({
    root: folder,
    ...(scratch && { scratch }),
    hasLinksOnly,
    isUnconfined,
    deniedReads: deniedReadPaths({
      home,
      secretsDir: paths.config.secretsDir,
      alsoDenyReadOutside: [
        ...linuxSecretPaths(home),
        ...realPaths([
          // The sign-ins to all cloud servers, and the accounts of the one on this machine.
          credentials,
          dirname(defaultTavriCredentialsPath(environment, home)),
          join(dataHome, "tessary", "local-services"),
        ]),
        ...appPlaces(paths, sandboxFile).filter(
          (place) => !ownFolders.some((folder) => isInside(folder, place)),
        ),
      ],
    }),
    deniedWrites: [
      // The agent may not change the files that confine and instruct it.
      ...realPaths([sandboxFile, paths.config.dir, resolveUserSkillsDir(environment)]),
      // The person may have chosen a folder in such a place.
      ...realPaths(PROGRAM_PLACES.map((place) => join(home, place))).filter(
        (place) => !isInside(root, place),
      ),
    ],
  });
}

/** What the app keeps for itself: settings, the storage of its pages, and all conversations. */
function appPlaces({ config, state }: HarnessPaths, sandboxFile: string | undefined): string[] {
  // The page storage is taken to be the folder that holds the sandbox file. Without that variable
  // the place is undefined, and `realPaths` drops it.
  const userData = sandboxFile && dirname(sandboxFile);
  return realPaths([userData, config.dir, state.sessionsDir, state.tavriLogDir]);
}

/** Resolves paths, including those that don't exist yet and may be created while the job runs. */
function realPaths(places: readonly (string | undefined)[]): string[] {
  // An undefined or empty place yields an empty list, which `flatMap` removes. Without the check,
  // `resolve("")` would add the current directory to the denied places.
  return places.flatMap((place) => (place ? realpathDeepest(resolve(place)) : []));
}
