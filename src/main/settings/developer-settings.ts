import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { describeMismatch } from "@kyr/agent-protocol/errors.ts";
import { SERVICE_ADDRESS_SETTINGS } from "@kyr/agent-protocol/service-addresses.ts";
import {
  type TavriEndpointSettings,
  TavriEndpointSettingsSchema,
} from "@kyr/desktop-protocol/records.ts";
import type { DeveloperSettingsStatus } from "@kyr/desktop-protocol/results.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { readSecretJson, replacePrivateFile } from "@kyr/node-kit/secret-file.ts";
import { TAVRI_CREDENTIALS_PATH_ENV } from "@kyr/tavri-auth/credentials.ts";
import { hostsFromEnv } from "@kyr/tavri-auth/oauth-config.ts";

/** Which cloud server the app signs in to and works with. */
export interface DeveloperSettingsStore {
  readonly file: string;
  /** Where the sign-in of the present server is kept. */
  readonly credentialsPath: string;
  current(): DeveloperSettingsStatus;
  /** Takes effect at once. Fails, and changes nothing, when the settings are not valid. */
  save(value: unknown): DeveloperSettingsStatus;
  /** Goes on with a server that has moved. Returns false, and changes nothing, when another is in use. */
  follow(from: string, to: string): boolean;
}

/**
 * Loads the settings and writes the server into `env`, where sign-in and harness processes find it.
 * A damaged file is an error: the app must not quietly sign in somewhere else.
 */
export function createDeveloperSettings(
  userDataDir: string,
  env: NodeJS.ProcessEnv,
  defaultCredentialsPath: string,
): DeveloperSettingsStore {
  const file = join(userDataDir, "developer-settings.json");
  const inherited = hostsFromEnv({ credentialsPath: defaultCredentialsPath }, env);
  let settings = load(file, inherited);

  const credentialsPath = () => credentialsPathFor(settings, inherited.credentialsPath);
  const activate = () => {
    env.TAVRI_API_BASE_URL = settings.tavriApiBaseUrl;
    env.AUTH_SERVER_URL = settings.authServerUrl;
    env[TAVRI_CREDENTIALS_PATH_ENV] = credentialsPath();
  };
  // What is saved is in use at once.
  const current = () => ({
    active: { ...settings },
    saved: { ...settings },
    restartRequired: false,
  });
  const write = (next: TavriEndpointSettings) => {
    mkdirSync(userDataDir, { recursive: true });
    replacePrivateFile(file, `${JSON.stringify(next)}\n`, process.pid);
  };
  const use = (next: TavriEndpointSettings) => {
    settings = next;
    activate();
  };
  activate();

  return {
    file,
    get credentialsPath() {
      return credentialsPath();
    },
    current,
    save(value) {
      const next = parseServerSettings(value);
      write(next);
      use(next);
      return current();
    },
    follow(from, to) {
      if (settings.tavriApiBaseUrl !== from) return false;
      const next = { tavriApiBaseUrl: to, authServerUrl: to };
      if (existsSync(file)) write(next);
      use(next);
      return true;
    },
  };
}

/** Checks settings that are to be saved, and returns them in their stored form. */
export function parseServerSettings(value: unknown): TavriEndpointSettings {
  const settings = TavriEndpointSettingsSchema.parse(value);
  if (settings.authServerUrl !== settings.tavriApiBaseUrl) {
    throw new Error("Sign-in and Tavri must use the same server URL.");
  }
  return settings;
}

/** The saved settings, or those of the environment. Sign-in always uses the server of the API. */
function load(file: string, inherited: TavriEndpointSettings): TavriEndpointSettings {
  const value = readSecretJson(file);
  const { tavriApiBaseUrl, authServerUrl } = inherited;
  const settings = TavriEndpointSettingsSchema.safeParse(
    value === undefined ? { tavriApiBaseUrl, authServerUrl } : value,
  );
  if (!settings.success) {
    const source = value === undefined ? "The environment's cloud server" : file;
    throw new Error(`${source} is not valid: ${describeMismatch(settings.error)}`);
  }
  const server = settings.data.tavriApiBaseUrl;
  return { tavriApiBaseUrl: server, authServerUrl: server };
}

/**
 * Every server but the default one has its own credentials file, so that no server ever sees the
 * tokens of another.
 */
function credentialsPathFor(settings: TavriEndpointSettings, inheritedPath: string): string {
  if (settings.tavriApiBaseUrl === SERVICE_ADDRESS_SETTINGS.cloudApi.fallback) return inheritedPath;
  const name = sha256Hex(JSON.stringify(settings)).slice(0, 16);
  return join(dirname(inheritedPath), `credentials-${name}.json`);
}
