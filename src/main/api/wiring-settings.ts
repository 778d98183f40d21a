/*
 * Maps the desktop methods for settings and accounts onto the services that hold them, mostly one
 * call to one call. Some methods do more: changes to the MCP servers and the runtime packages
 * answer with the list as it stands afterwards, and asking for the sign-in status may also send an
 * event ahead of the answer. No state is kept here, so what a page gets back comes from the
 * services.
 */
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { McpServerListing } from "@kyr/desktop-protocol/results.ts";
import type { ApiKeyService } from "../account/api-key-service.ts";
import type { ModelAuthService } from "../account/model-auth-service.ts";
import type { TavriAuthService } from "../account/tavri-auth-service.ts";
import type { VudApiKeyService } from "../account/vud-api-key-service.ts";
import type { McpServersService } from "../settings/mcp-servers.ts";
import type { PackageSelectionService } from "../settings/package-selection-service.ts";
import type { PrivacyPreferencesStore } from "../settings/privacy-preferences.ts";
import type { SandboxPreferencesStore } from "../settings/sandbox-preferences.ts";
import type { SkillsService } from "../settings/skills.ts";

/** What the methods for settings and accounts need. */
export interface SettingsServices {
  broadcast: (event: DesktopEvent) => void;
  /**
   * The store without its `file`, which these methods have no use for, so any object with the
   * remaining members will do.
   */
  privacy: Omit<PrivacyPreferencesStore, "file">;
  sandbox: SandboxPreferencesStore;
  auth: TavriAuthService;
  apiKey: ApiKeyService;
  vudApiKey: VudApiKeyService;
  modelAuth: ModelAuthService;
  packageSelection: PackageSelectionService;
  skills: SkillsService;
  mcpServers: McpServersService;
}

/**
 * A method added to DesktopApi for settings must be named here too; the compiler then asks for it
 * in the object returned below.
 */
type SettingsMethods = Pick<
  DesktopApi,
  | "getPrivacyPreferences"
  | "setPrivacyPreferences"
  | "acknowledgePrivacyNotice"
  | "getSandboxPreferences"
  | "setSandboxPreferences"
  | "getAuthStatus"
  | "startSignin"
  | "signOut"
  | "getBillingPlans"
  | "getApiKeyStatus"
  | "setApiKey"
  | "unsetApiKey"
  | "getVudApiKeyStatus"
  | "setVudApiKey"
  | "unsetVudApiKey"
  | "getOllamaStatus"
  | "connectOllama"
  | "disconnectOllama"
  | "getAiGatewayStatus"
  | "connectAiGateway"
  | "disableAiGateway"
  | "getModelAuthStatus"
  | "startCodexLogin"
  | "submitCodexLoginCode"
  | "cancelCodexLogin"
  | "signOutCodex"
  | "listModelOptions"
  | "listRuntimePackages"
  | "setRuntimePackages"
  | "listSkills"
  | "promoteSkill"
  | "deleteSkill"
  | "getMcpServers"
  | "setMcpServers"
  | "connectMcpServer"
  | "signInMcpServer"
  | "signOutMcpServer"
>;

/** The desktop methods for preferences, the cloud account, and what the agent works with. */
export function createSettingsMethods(services: SettingsServices): SettingsMethods {
  const { broadcast, privacy, sandbox, auth, apiKey, vudApiKey, modelAuth } = services;
  const { packageSelection, skills, mcpServers } = services;

  // Takes a change that has already been started, waits for it and then reads the list, so the
  // listing includes the change. If the change fails, its error goes to the caller and no list is
  // read.
  async function mcpServersAfter(change: Promise<void>): Promise<McpServerListing> {
    await change;
    return mcpServers.list();
  }

  return {
    // In these five methods `async` gives the page a promise in any case, and turns an error
    // thrown on the spot into a rejection.
    getPrivacyPreferences: async () => privacy.current(),
    setPrivacyPreferences: async (change) => privacy.update(change),
    acknowledgePrivacyNotice: async () => privacy.acknowledgeNotice(),
    getSandboxPreferences: async () => sandbox.current(),
    setSandboxPreferences: async (next) => sandbox.update(next),

    getAuthStatus() {
      // Pages show nothing before they have a status, and the server may take long to confirm it.
      const status = auth.currentStatus();
      // Only a signed-in status is sent early. A page may thus get two: this event at once, then
      // the answer of getStatus. When signed out it gets just the answer, so it isn't told "signed
      // out" before that has been looked up.
      if (status.signedIn) broadcast({ type: "auth-changed", status });
      return auth.getStatus();
    },
    startSignin: () => auth.signIn(),
    signOut: () => auth.signOut(),
    getBillingPlans: (period) => auth.billingCatalog(period),

    // The two kinds of API key have the same three methods but separate services, so setting or
    // removing one doesn't go through the other.
    getApiKeyStatus: () => apiKey.getStatus(),
    setApiKey: (key) => apiKey.setApiKey(key),
    unsetApiKey: () => apiKey.unsetApiKey(),
    getVudApiKeyStatus: () => vudApiKey.getStatus(),
    setVudApiKey: (key) => vudApiKey.setApiKey(key),
    unsetVudApiKey: () => vudApiKey.unsetApiKey(),

    // Ollama, the AI gateway and the Codex login all go through the one model service, which also
    // lists the models to choose from.
    getOllamaStatus: () => modelAuth.getOllamaStatus(),
    connectOllama: (endpoint) => modelAuth.connectOllama(endpoint),
    disconnectOllama: () => modelAuth.disconnectOllama(),
    getAiGatewayStatus: () => modelAuth.getAiGatewayStatus(),
    connectAiGateway: (endpoint, key) => modelAuth.connectAiGateway(endpoint, key),
    disableAiGateway: () => modelAuth.disableAiGateway(),
    getModelAuthStatus: () => modelAuth.getStatus(),
    // One login is spread over several calls: this starts it, and a later call either hands in the
    // code or cancels. What is pending between them is the service's to keep, not this object's.
    startCodexLogin: () => modelAuth.startCodexLogin(),
    submitCodexLoginCode: (code) => modelAuth.submitCodexLoginCode(code),
    cancelCodexLogin: () => modelAuth.cancelCodexLogin(),
    signOutCodex: () => modelAuth.signOutCodex(),
    listModelOptions: () => modelAuth.listModelOptions(),

    listRuntimePackages: () => packageSelection.list(),
    // Answers with the list read after the change, not with the names passed in, so the page shows
    // what the service now holds. A failing `set` rejects before the list is read.
    async setRuntimePackages(names) {
      await packageSelection.set(names);
      return packageSelection.list();
    },

    listSkills: () => skills.list(),
    promoteSkill: (handle) => skills.promote(handle),
    deleteSkill: (handle) => skills.remove(handle),

    getMcpServers: () => mcpServers.list(),
    // The change starts while the argument is evaluated, and mcpServersAfter only waits for its
    // end. The three methods below work the same way, so a page needs no second call to refresh
    // its list.
    setMcpServers: (servers) => mcpServersAfter(mcpServers.setUserServers(servers)),
    connectMcpServer: (name, url) => mcpServersAfter(mcpServers.connect(name, url)),
    signInMcpServer: (name) => mcpServersAfter(mcpServers.signIn(name)),
    signOutMcpServer: (name) => mcpServersAfter(mcpServers.signOut(name)),
  };
}
