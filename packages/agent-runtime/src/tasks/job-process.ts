import type { AccessMode } from "@kyr/agent-protocol/domain.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import type { JobWorkerCore } from "../worker/job-worker-core.ts";
import type { ReplicaUpdate } from "../worker/replica.ts";
import type { WorkerLink } from "../worker/worker-launch.ts";
import type { ProcessEnd } from "./job-chat.ts";
import { discard, type Launcher, resumeOptions, type SpawnOptions } from "./launcher.ts";
import type { SessionSummary } from "./session-store.ts";

/** What a job's process needs in order to start again. */
export interface RelaunchServices {
  launcher: Launcher;
  /** Keyed by job: serialises a relaunch with other work on the saved session. */
  sessionWork: KeyedQueue;
  findSaved(agentId: string): Promise<SessionSummary | undefined>;
}

/** The listeners of a job's process. Neither is called after `close`. */
export interface ProcessListeners {
  /** The active conversation changed, the process ended, or a relaunch failed. */
  onChange(): void;
  /** A new worker has taken the place of the old one. */
  onRelaunch(): void;
}

/**
 * The harness process of one open job. There is at most one at a time, and it is never restarted by
 * itself: when it has ended, or when what it may reach has changed, the next turn that needs it
 * starts a new one, which resumes the saved job.
 */
export class JobProcess {
  readonly #agentId: string;
  readonly #options: SpawnOptions;
  readonly #services: RelaunchServices;
  readonly #listeners: ProcessListeners;
  #link: WorkerLink;
  #accessMode: AccessMode;
  /** Counts the changes to what the process may reach. */
  #revision = 0;
  /** The revision under which the current worker was started. */
  #launchedRevision = 0;
  #exit: { code: number | null } | undefined;
  /** The last problem that the worker reported. */
  #fault: string | undefined;
  /** The relaunch under way. Every caller that needs the process meanwhile joins it. */
  #recovery: Promise<void> | undefined;
  #isClosed = false;

  constructor(
    agentId: string,
    options: SpawnOptions,
    link: WorkerLink,
    services: RelaunchServices,
    listeners: ProcessListeners,
  ) {
    this.#agentId = agentId;
    this.#options = options;
    this.#services = services;
    this.#listeners = listeners;
    this.#accessMode = options.unsafe ? "full-access" : "sandboxed";
    this.#link = this.#bind(link);
  }

  get worker(): JobWorkerCore {
    return this.#link.worker;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  get accessMode(): AccessMode {
    return this.#accessMode;
  }

  /** How the process ended; undefined while it runs. */
  get end(): ProcessEnd | undefined {
    return this.#exit && { ...this.#exit, fault: this.#fault };
  }

  /** Notes that what the process may reach has changed, so that the next turn gets a new one. */
  outdate(accessMode = this.#accessMode): void {
    this.#accessMode = accessMode;
    this.#revision++;
  }

  /** Starts a new process if the old one has ended or no longer answers. */
  async ensureLiveProcess(): Promise<void> {
    if (this.#recovery || this.#exit || this.worker.isUnresponsive) await this.#joinRelaunch();
  }

  /** Starts new processes until one runs under the latest grants and access mode. */
  async ensureCurrentExecutor(): Promise<void> {
    while (this.#recovery || this.#launchedRevision !== this.#revision) await this.#joinRelaunch();
  }

  /** Gives the agent a text. */
  prompt(...message: Parameters<JobWorkerCore["prompt"]>): Promise<void> {
    return this.#untilAcknowledged((worker) => worker.prompt(...message));
  }

  /** Goes back to the point before the person's entry with this id. */
  async rewind(entryId: number): Promise<void> {
    await this.#untilAcknowledged((worker) => worker.rewind(entryId));
  }

  /**
   * A process that doesn't acknowledge a request is ended: otherwise it could still act on it when the
   * person has been told that it failed.
   */
  async #untilAcknowledged(request: (worker: JobWorkerCore) => Promise<unknown>): Promise<void> {
    const { worker } = this;
    try {
      await request(worker);
    } catch (error) {
      if (worker.isUnresponsive) await this.#endHung(worker);
      throw error;
    }
  }

  /** Stops the turn. A process that doesn't acknowledge that is ended, and the turn with it. */
  async abort(): Promise<void> {
    const { worker } = this;
    try {
      await worker.abort();
    } catch (error) {
      if (worker.hasExited) return;
      if (!worker.isUnresponsive) throw error;
      await this.#endHung(worker);
    }
  }

  async #endHung(worker: JobWorkerCore): Promise<void> {
    this.#fault = "The agent hung, so it was ended. Your next message starts it again.";
    await worker.dispose();
  }

  /** Ends the process, and any that is being started in its place. */
  async close(): Promise<void> {
    this.#isClosed = true;
    const { launcher } = this.#services;
    const relaunched = Promise.allSettled([this.#recovery]);
    await Promise.all([discard(this.#link), launcher.cancel(this.#agentId), relaunched]);
  }

  #bind(link: WorkerLink): WorkerLink {
    const missed = link.bind({
      onUpdate: (update) => this.#handleUpdate(update),
      onFault: (message) => {
        this.#fault = message;
      },
      onExit: (code) => {
        this.#exit = { code };
        this.#listeners.onChange();
      },
    });
    this.#fault = missed.fault;
    this.#exit = missed.exit;
    return link;
  }

  #handleUpdate(update: ReplicaUpdate): void {
    const { activeConversationId } = this.worker.snapshot();
    const isElsewhere =
      "conversationId" in update && update.conversationId !== activeConversationId;
    if (!isElsewhere) this.#listeners.onChange();
  }

  #joinRelaunch(): Promise<void> {
    this.#recovery ??= this.#services.sessionWork
      .run(this.#agentId, () => this.#relaunch())
      .finally(() => {
        this.#recovery = undefined;
      });
    return this.#recovery;
  }

  async #relaunch(): Promise<void> {
    const revision = this.#revision;
    const unsafe = this.#accessMode === "full-access";
    await discard(this.#link);
    this.#exit ??= { code: null };
    const link = await this.#launchSaved(unsafe).catch((error: unknown) => {
      if (this.#isClosed) throw closedWhileReconnecting({ cause: error });
      this.#fault = describeError(error);
      this.#listeners.onChange();
      throw error;
    });
    if (this.#isClosed) {
      await discard(link);
      throw closedWhileReconnecting();
    }
    this.#link = this.#bind(link);
    this.#launchedRevision = revision;
    this.#listeners.onRelaunch();
  }

  async #launchSaved(unsafe: boolean): Promise<WorkerLink> {
    const { findSaved, launcher } = this.#services;
    const summary = await findSaved(this.#agentId);
    if (this.#isClosed) throw closedWhileReconnecting();
    if (!summary) {
      throw new Error(
        "This task stopped before its conversation was saved. Start a new task to continue.",
      );
    }
    const { title, workspaceRoot } = this.#options;
    return launcher.launch(this.#agentId, {
      ...resumeOptions(summary),
      title,
      workspaceRoot,
      unsafe,
    });
  }
}

function closedWhileReconnecting(options?: ErrorOptions): Error {
  return new Error("This task was closed while reconnecting.", options);
}
