import { join } from "node:path";
import type { Environment } from "@kyr/node-kit/environment.ts";

/**
 * Where the app and its harness processes keep what they share: the harness home with its
 * configuration, secrets and state. Nothing here creates a folder; each holder makes its own.
 */

/** The folder of skills under a home or a workspace. */
export const AGENTS_SKILLS_REL = join(".agents", "skills");

/** Names the session under which requests to the cloud service are logged. */
export const SESSION_ENV = "VELTRANE_SESSION_ID";

/** The session of requests that belong to none. */
export const UNATTRIBUTED_SESSION = "no-session";

/** Names the document runtime folder when it is not the one that ships with the app. */
export const LIVE_DOC_RUNTIME_ENV = "VELTRANE_DOC_RUNTIME";

/** A folder with this file is a document runtime folder. */
export const DOCUMENT_RUNTIME_MARKER = "packages.json";

/** Every place of the harness home. */
export type HarnessPaths = ReturnType<typeof resolveHarnessPaths>;

/** The harness home: `VELTRANE_HARNESS_HOME` as it stands, else a folder in the person's home. */
export function resolveHarnessPaths(env: Environment) {
  const root = resolveHarnessHome(env);
  const config = join(root, "config");
  const secrets = join(config, "secrets");
  const state = join(root, "state");
  return {
    root,
    config: {
      dir: config,
      /** What the harness program adds to the agent's instructions. */
      agentsFile: join(config, "AGENTS.md"),
      systemPromptFile: join(config, "SYSTEM.md"),
      promptsDir: join(config, "prompts"),
      settingsFile: join(config, "settings.json"),
      packFile: join(config, "pack.json"),
      mcpConfigFile: join(config, "mcp.json"),
      envConfigFile: join(config, "env.json"),
      /** Mode 0700, its files 0600; closed to sandboxed jobs. */
      secretsDir: secrets,
      /** Credentials of the model providers. */
      authFile: join(secrets, "auth.json"),
      /** The key of the citation judge. */
      vudKeyFile: join(secrets, "vud.json"),
      packageSelectionFile: join(config, "enabled-packages.json"),
    },
    state: {
      dir: state,
      /** Cached extracts of documents, indexed by `cacheManifest`. */
      cacheDir: join(state, "cache", "extracts"),
      /** Installed DOCX engines, one folder for each version. */
      inkwrightRuntimeCacheDir: join(state, "cache", "inkwright"),
      cacheManifest: join(state, "cache", "manifest.jsonl"),
      /** Stored jobs with their transcripts. */
      sessionsDir: join(state, "sessions"),
      /** Logged requests to the cloud service, one file for each session. */
      tavriLogDir: join(state, "tavri-log"),
      /** Working files, one folder for each job. */
      scratchDir: join(state, "scratch"),
      docbundlesDir: join(state, "docbundles"),
      /** Workspaces of jobs that were started from hand-picked files. */
      addedFilesDir: join(state, "added-files"),
      /** Workspaces that the app made for jobs without a folder. */
      jobWorkspacesDir: join(state, "workspaces"),
    },
  };
}

function resolveHarnessHome(env: Environment): string {
  if (env.VELTRANE_HARNESS_HOME !== undefined) return env.VELTRANE_HARNESS_HOME;
  if (env.HOME) return join(env.HOME, ".veltrane-harness");
  throw new Error(
    "resolveHarnessHome: neither VELTRANE_HARNESS_HOME nor HOME is set; cannot determine harness home",
  );
}

/** The folder of the person's own skills. */
export function resolveUserSkillsDir(env: Environment): string {
  const home = env.VELTRANE_AGENTS_HOME ?? env.HOME;
  if (home) return join(home, AGENTS_SKILLS_REL);
  throw new Error(
    "resolveUserSkillsDir: neither VELTRANE_AGENTS_HOME nor HOME is set; cannot locate .agents/skills",
  );
}

/** Whether a session id can name a file. */
export function isUsableSessionId(id: string): boolean {
  return id !== "" && !/[/\\]|\.\./.test(id);
}

/** The log of a session's requests to the cloud service. */
export function tavriLogFile(dir: string, session: string): string {
  return join(dir, `${session}.jsonl`);
}
