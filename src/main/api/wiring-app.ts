/*
 * Builds the desktop methods that concern the app as a whole: its information, its server settings
 * and the reset of its data. Reading settings goes straight to the store, while writing them goes
 * through the server switch, which may close jobs on the way. The reset can be called off twice,
 * and nothing is disposed or deleted until both chances have passed.
 */
import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import type { HarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import type { LastWorkDecision } from "@kyr/shell/window.ts";
import type { FactoryResetService } from "../app/factory-reset.ts";
import type { NativeDialogs } from "../window/native-dialogs.ts";
import { documentsOfAllTasks } from "../workspaces/task-documents.ts";
import type { WordKeeper } from "../workspaces/word-keeper.ts";
import { createServerSwitch, type ServerSwitchServices } from "./server-switch.ts";

/** What the methods about the app need. */
export type AppServices = ServerSwitchServices &
  Pick<NativeDialogs, "confirmFactoryReset"> & {
    fullAppInfo(): Promise<AppInfo>;
    /**
     * Joins the listAgents that the server switch asks for, so the manager passed in must offer
     * both.
     */
    agentManager: Pick<AgentManager, "disposeAll">;
    harnessPaths: HarnessPaths;
    factoryReset: FactoryResetService;
    wordKeeper: Pick<WordKeeper, "withoutSaving">;
    /** Deals with all unsaved edits, which may call the reset off. */
    settleEdits(canAsk: boolean): Promise<LastWorkDecision>;
    /** Starts the app again, after the current turn of the event loop. */
    relaunchApp(): void;
  };

type AppMethods = Pick<
  DesktopApi,
  "getAppInfo" | "getDeveloperSettings" | "setDeveloperSettings" | "resetApplicationData"
>;

/** The desktop methods about the app itself. */
export function createAppMethods(
  services: AppServices,
  { closeAgent }: Pick<DesktopApi, "closeAgent">,
): AppMethods {
  const { developerSettings, agentManager, factoryReset, wordKeeper } = services;
  const serverSwitch = createServerSwitch({ ...services, closeAgent });
  return {
    getAppInfo: () => services.fullAppInfo(),
    getDeveloperSettings: async () => developerSettings.current(),
    setDeveloperSettings: (settings) => serverSwitch.save(settings),

    async resetApplicationData() {
      // Read before the question is asked, because the dialog names the documents.
      const documents = await documentsOfAllTasks(services.harnessPaths.state);
      const names = documents.map(({ name }) => name);
      if (!(await services.confirmFactoryReset(factoryReset.targets(), names))) {
        return { status: "cancelled" };
      }
      // Comes after the confirmation and before the agents are disposed, so that "stay" leaves the
      // tasks running.
      if ((await services.settleEdits(true)) === "stay") return { status: "cancelled" };
      await agentManager.disposeAll();
      // The deletion runs inside withoutSaving, after the agents are gone, so that neither writes
      // into folders that are being removed.
      const { removed, absent } = await wordKeeper.withoutSaving(() => factoryReset.run());
      services.relaunchApp();
      // Only the numbers of removed and absent targets are passed on, not their paths.
      return { status: "reset", removed: removed.length, absent: absent.length };
    },
  };
}
