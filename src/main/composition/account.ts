/*
 * Builds the sign-in service, the two key services and the model sign-in, and connects the app's
 * links to the account. The sign-in service comes first, because the link handler refreshes it.
 * Stored secrets are moved before the key services are built on their files, and a failure there
 * ends the composition.
 */
import { join } from "node:path";
import { migrateStoredSecrets } from "@kyr/harness/secrets-migration.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { ApiKeyService } from "../account/api-key-service.ts";
import { aiAuthorLabel } from "../account/author-label.ts";
import { ModelAuthService } from "../account/model-auth-service.ts";
import { TavriAuthService } from "../account/tavri-auth-service.ts";
import { VudApiKeyService } from "../account/vud-api-key-service.ts";
import { handleTessaryLink } from "../app/deep-links.ts";
import { FatalStageError } from "../app/fatal.ts";
import type { Base } from "./base.ts";
import type { Settings } from "./settings.ts";

export type Account = ReturnType<typeof composeAccount>;

/** The cloud account, the keys and the model providers. */
export function composeAccount(base: Base, { developerSettings }: Settings) {
  const { env, broadcast, openBrowser, harnessPaths } = base;
  const { credentialsPath } = developerSettings;
  const auth = new TavriAuthService({ credentialsPath, openBrowser, env });
  handleDeepLinks(base, auth);
  moveStoredSecrets(base);
  const { authFile, vudKeyFile } = harnessPaths.config;
  return {
    auth,
    // Worked out at each call, so the label follows a later sign-in or sign-out.
    currentAiAuthor: () => aiAuthorLabel(auth.currentStatus()),
    apiKey: new ApiKeyService({ authFile }),
    vudApiKey: new VudApiKeyService({ credentialFile: vudKeyFile, environment: env }),
    modelAuth: new ModelAuthService({
      openBrowser,
      // Wraps the service's own events in one type of desktop event, which goes to every page.
      emit: (event) => broadcast({ type: "codex-login", event }),
      environment: env,
    }),
  };
}

function handleDeepLinks({ shell, mainWindow, broadcast }: Base, auth: TavriAuthService): void {
  shell.app.on("open-url", (event) => {
    const isOwn = handleTessaryLink(event.url, {
      // The window is looked up when a link arrives, so one that was opened after composition is
      // found.
      showWindow: () => showWindow(mainWindow()),
      refreshAccount: () => auth.getStatus(),
      broadcast,
      warn: console.warn,
    });
    // Only a link that the handler recognises as the app's own loses its default handling.
    if (isOwn) event.preventDefault();
  });
}

/**
 * Does nothing without a usable window. A minimised one is restored first, then shown and given
 * the focus.
 */
function showWindow(window: ShellWindow | undefined): void {
  if (!window || window.isDestroyed()) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** Moves the credential files of earlier versions. It must run before anything opens them. */
function moveStoredSecrets({ shell, harnessPaths }: Base): void {
  const formerJudgeKey = join(shell.app.userDataFolder, "vud", "vud-credential.json");
  try {
    migrateStoredSecrets(harnessPaths.config, formerJudgeKey);
  } catch (error) {
    // Names the stage that failed and keeps the cause. As nothing here catches it, composeAccount
    // returns no services.
    throw new FatalStageError("secrets migration", error);
  }
}
