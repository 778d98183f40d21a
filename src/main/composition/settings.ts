/*
 * Builds the services behind the settings: developer settings, package selection, skills, MCP
 * servers and factory reset. The developer settings and the shipped files come first, because the
 * credentials path and the runtime folder feed services made after them. All of it goes out as one
 * flat object, with the shipped files spread in, and its functions read current values when they
 * are called.
 */
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import { assertDocumentRuntimeCapable } from "@kyr/runtime-contract/package-selection.ts";
import { defaultTavriCredentialsPath } from "@kyr/tavri-auth/credentials.ts";
import { createFactoryResetService } from "../app/factory-reset.ts";
import { FatalStageError } from "../app/fatal.ts";
import { createDeveloperSettings } from "../settings/developer-settings.ts";
import { createMcpServersService, reportSkippedMcpServers } from "../settings/mcp-servers.ts";
import { createPackageSelectionService } from "../settings/package-selection-service.ts";
import { createSkillsService } from "../settings/skills.ts";
import type { Base } from "./base.ts";
import { findShippedFiles } from "./shipped-files.ts";

export type Settings = ReturnType<typeof composeSettings>;

/** The cloud server in use, what ships with the app, and what the person chose for the agent. */
export function composeSettings(base: Base, listAgents: () => Promise<AgentDescriptor[]>) {
  const { shell, env, broadcast, openBrowser } = base;
  const developerSettings = createDeveloperSettings(
    shell.app.userDataFolder,
    env,
    defaultTavriCredentialsPath(env),
  );
  const shipped = findShippedFiles(base);
  const { runtimeDir } = shipped;
  const packageSelection = createPackageSelectionService({ runtimeDir, env });
  // The agents are listed anew at each call, so jobs made later count too. The Set drops repeats:
  // agents in /a, /a and /b give [/a, /b]. Folders are compared as text, so two spellings of one
  // folder stay two.
  const workspaceRoots = async () => [
    ...new Set((await listAgents()).map(({ workspaceRoot }) => workspaceRoot)),
  ];
  const skills = createSkillsService({ runtimeDir, workspaceRoots, env });
  const mcpServers = createMcpServersService({ openBrowser, env });
  const factoryReset = createFactoryResetService({
    // A function, so the path is read when a reset needs it, whereas the settings file below is
    // fixed here.
    credentialsPath: () => developerSettings.credentialsPath,
    developerSettingsFile: developerSettings.file,
    env,
  });
  return {
    ...shipped,
    developerSettings,
    /** The base address of the cloud server in use. */
    cloudServerUrl: () => developerSettings.current().active.tavriApiBaseUrl,
    packageSelection,
    skills,
    mcpServers,
    factoryReset,
    onMcpSkipped: reportSkippedMcpServers(mcpServers, (reason, serverNames) =>
      broadcast({ type: "mcp-servers-skipped", reason, serverNames }),
    ),
    /** Throws when the app can't serve the packages that the person has chosen for the agent. */
    async checkDocumentRuntime(): Promise<void> {
      try {
        const { file, currentSelection } = packageSelection;
        // The await keeps a rejection inside the try. Returning the bare promise would let it past
        // the catch, without its stage name.
        await assertDocumentRuntimeCapable(runtimeDir, currentSelection(), file);
      } catch (error) {
        throw new FatalStageError("document runtime capability", error);
      }
    },
  };
}
