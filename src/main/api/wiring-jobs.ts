/*
 * Puts the checks and the folder work around the agent manager, which runs the jobs themselves.
 * Creating, importing and resuming first make sure that the person is signed in and a model is
 * available, and only then reach the manager. Creating and resuming then attach a watch to the
 * job's folder, which closing and deleting take away again. Methods on an existing job wait for a
 * resume of it that is under way, so they don't meet an agent that is half started.
 */
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import { providerForModel } from "@kyr/harness/llm/model-costs.ts";
import type { ModelAuthService } from "../account/model-auth-service.ts";
import type { TavriAuthService } from "../account/tavri-auth-service.ts";
import type { NativeDialogs } from "../window/native-dialogs.ts";
import type { WordKeeper } from "../workspaces/word-keeper.ts";
import { createJobWorkspaces, type JobWorkspaceServices } from "./job-workspaces.ts";
import type { WiringContext } from "./wiring-context.ts";

/** What the methods for jobs need. */
export interface JobServices extends JobWorkspaceServices, Pick<NativeDialogs, "confirmDeletion"> {
  auth: Pick<TavriAuthService, "assertSignedIn">;
  /**
   * The file is needed as well as the check, because setAgentModel works out the provider from it.
   */
  modelAuth: Pick<ModelAuthService, "assertAvailable" | "authFile">;
  wordKeeper: WordKeeper;
}

/**
 * Picking from DesktopApi ties each signature to the protocol, so a change there shows up here as
 * a type error.
 */
type JobMethods = Pick<
  DesktopApi,
  | "listAgents"
  | "createAgent"
  | "listExternalSessions"
  | "importExternalSession"
  | "resumeAgent"
  | "closeAgent"
  | "askToKeepJob"
  | "deleteJob"
  | "abortAgent"
  | "markSeen"
  | "getChat"
  | "setAgentModel"
  | "setAgentAccessMode"
>;

/** The desktop methods that start, control and end jobs. */
export function createJobMethods(services: JobServices, context: WiringContext): JobMethods {
  const { agentManager, auth, modelAuth, wordKeeper } = services;
  const { onceResumed } = context;
  const workspaces = createJobWorkspaces(services, context);

  // Rejects with the first check that fails, so a person who is signed out hears of that before
  // anything about models.
  async function assertCanRun(): Promise<void> {
    await auth.assertSignedIn();
    await modelAuth.assertAvailable();
  }

  // Resumes the agent and follows its folder. When that fails, the folder is followed without an
  // agent and the caller still gets the original error.
  async function resume(agentId: string): Promise<AgentDescriptor> {
    try {
      await assertCanRun();
      const resumed = agentManager.resumeAgent(agentId);
      // The await matters: with a bare return, a rejection would pass by the catch below and the
      // folder would go unwatched.
      return await workspaces.attachWorkspaceWatch(resumed, { newJob: false });
    } catch (error) {
      await workspaces.watchWithoutAgent(agentId);
      throw error;
    }
  }

  return {
    async listAgents() {
      const agents = await agentManager.listAgents();
      // Listing also registers the root of each job, so methods that look up a folder by agent id
      // work for jobs that haven't been resumed.
      for (const { id, workspaceRoot } of agents) workspaces.registerRoot(id, workspaceRoot);
      return agents;
    },

    // Nothing is made on disk until the checks have passed. A folder named in the request is used
    // as it is, and otherwise the workspaces provide one and call `create` with it.
    async createAgent(request) {
      await assertCanRun();
      const isSample = "sampleAgreement" in request && request.sampleAgreement === true;
      // The presence of the key decides, not its value, so even an undefined workspaceRoot is
      // refused for a sample.
      if (isSample && ("workspaceRoot" in request || "documents" in request)) {
        throw new Error("A sample task must use its own workspace.");
      }
      const { title, model, thinkingLevel, unsafe } = request;
      const create = async (workspaceRoot: string) => {
        const options = { title, workspaceRoot, model, thinkingLevel, unsafe };
        return workspaces.attachWorkspaceWatch(agentManager.createAgent(options), { newJob: true });
      };
      if (!("workspaceRoot" in request)) return workspaces.startInOwn(request, create);
      // Both checks must come before `create`: the first refuses a folder that belongs to an
      // existing task, the second one where secrets lie.
      context.assertNotManagedWorkspace(request.workspaceRoot);
      await context.assertNotDeniedWorkspace(request.workspaceRoot);
      return create(request.workspaceRoot);
    },

    listExternalSessions: (source) => agentManager.listExternalSessions(source),

    // Only brings the session in. No watch is attached here; that happens when the job is resumed.
    async importExternalSession(source, file, workdir, projection, allowDuplicate) {
      await assertCanRun();
      await context.assertNotDeniedWorkspace(workdir);
      return agentManager.importExternalSession(source, file, workdir, projection, allowDuplicate);
    },

    // Calls for the same agent that overlap share one run of `resume`, and so one worker.
    resumeAgent: (agentId) => context.joinResume(agentId, () => resume(agentId)),

    closeAgent: onceResumed(async (agentId) => {
      // First, because the job may be opened and watched again before its closing has ended.
      workspaces.unwatch(agentId);
      await agentManager.closeAgent(agentId);
    }),

    // True means that the person wants to keep the job. With no documents at stake the answer is
    // false and no dialog appears; otherwise it is the opposite of the dialog's answer, so
    // confirming the deletion gives false.
    async askToKeepJob(agentId) {
      const documents = await workspaces.documentsOf(agentId);
      if (documents.length === 0) return false;
      const job = (await agentManager.listAgents()).find(({ id }) => id === agentId);
      return !(await services.confirmDeletion(job?.title ?? "", documents));
    },

    deleteJob: onceResumed(async (agentId) => {
      // Read while the job still exists, because `release` needs the root after the manager has
      // deleted the job.
      const root = await workspaces.rootOf(agentId);
      await agentManager.deleteJob(agentId);
      // The kept words and the folders go last, so a deletion that the manager refuses leaves both
      // in place.
      await wordKeeper.forget(agentId);
      await workspaces.release(agentId, root);
    }),

    abortAgent: onceResumed((agentId) => agentManager.abortAgent(agentId)),
    markSeen: onceResumed((agentId) => agentManager.markSeen(agentId)),
    getChat: onceResumed((agentId) => agentManager.getChat(agentId)),

    // Checks for a model before it waits for a resume, which is why it calls afterResume itself
    // instead of being wrapped in onceResumed.
    async setAgentModel(agentId, modelId, thinkingLevel) {
      await modelAuth.assertAvailable();
      await context.afterResume(agentId);
      const provider = providerForModel(modelId, modelAuth.authFile());
      // Leaves the key out when no level was given, so the manager can tell "not mentioned" from a
      // value.
      const level = thinkingLevel === undefined ? {} : { thinkingLevel };
      await agentManager.setAgentModel(agentId, { provider, modelId, ...level });
    },

    setAgentAccessMode: onceResumed((agentId, mode) =>
      agentManager.setAgentAccessMode(agentId, mode),
    ),
  };
}
