/*
 * Wraps the desktop API so that chosen methods record a trace event once they settle, while
 * callers still get the method's own result or error. TRACED_METHODS maps a method's name to a
 * describer, which picks the few recorded values from the arguments; traceCall then runs the
 * method and adds its outcome. Methods without a describer are passed on as they are, apart from
 * setSelectedAgent, which also tells the tracer about the selection. Broadcasts take a separate
 * path through traceBroadcast and are recorded directly.
 */
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { DesktopTracer, TraceDetail } from "./desktop-tracer.ts";

/** What is traced of the desktop's methods and events. No document's path is among it. */

interface CallTrace<Result> extends Pick<TraceDetail, "agentId" | "input"> {
  /** Default: the method's name. */
  operation?: string;
  /** What a successful call adds. */
  onResult?(result: Result): TraceDetail;
}

/** Describes a call by its arguments; undefined leaves it untraced. */
type Describer<Method extends keyof DesktopApi> = (
  ...args: Parameters<DesktopApi[Method]>
) => CallTrace<Awaited<ReturnType<DesktopApi[Method]>>> | undefined;

const ofJob = (agentId: string) => ({ agentId, input: {} });
const ofSlot = (slot: number) => ({ input: { slot } });
/**
 * Records how many paths there were, never the paths.
 */
const ofPaths = (paths: readonly string[]) => ({ input: { count: paths.length } });

/**
 * The mapped type checks each describer against its own method's parameters and result. A
 * describer runs before the method, so one that throws would keep the call from being made.
 */
const TRACED_METHODS: { [Method in keyof DesktopApi]?: Describer<Method> } = {
  createAgent: ({ model }) => ({
    input: { model: model ?? null },
    // The new agent's ID exists only in the result, so it joins the trace here instead of with the
    // input.
    onResult: ({ id }) => ({ agentId: id, output: { agentId: id } }),
  }),
  closeAgent: ofJob,
  resumeAgent: ofJob,
  deleteJob: ofJob,
  importDroppedDocuments: ofPaths,
  checkDocuments: ofPaths,
  chooseDocument: () => ({
    input: {},
    onResult: (result) => ({ output: { chosen: result !== null } }),
  }),
  notifyCanvasOpened: ofJob,
  submitFromCanvas: (agentId, { mode }) => ({ agentId, input: { mode } }),
  openViewerDocument: ofJob,
  mountViewerDocument: (slot, agentId) => ({ agentId, input: { slot } }),
  previewDeskDocument: ofSlot,
  releaseViewerDocument: ofSlot,
  showViewerCitation: (target) => ({
    input: { target },
    onResult: (shown) => ({ output: { shown } }),
  }),
  // Records whether an overwrite option was given, not its value: { overwrite: false } also gives
  // true.
  saveOpenDocument: (options) => ({
    input: { overwrite: options?.overwrite !== undefined },
    // A null result has no status to record. For a status other than "saved", the version is
    // recorded as null.
    onResult(result) {
      if (result === null) return { output: { saved: false } };
      const saved = result.status === "saved";
      return { output: { saved, status: result.status, version: saved ? result.version : null } };
    },
  }),
  // The subpath names a document, so it is taken only to reach the version behind it.
  restoreDocumentVersion: (agentId, _subpath, version) => ({ agentId, input: { version } }),
  // Many kinds of action share this method, so the traced ones get an operation name of their own.
  // Other kinds, and a chat presentation that is not marked as applied, return undefined and run
  // untraced.
  requestAppAction(action) {
    if (action.kind === "open-citation") {
      return { operation: "requestOpenCitation", input: { target: action.target } };
    }
    if (action.kind !== "chat-presentation" || action.applied !== true) return undefined;
    const { agentId, presentation } = action;
    return { operation: "chatPresentation", agentId, input: { presentation } };
  },
};

type Method = (...args: unknown[]) => Promise<unknown>;

/** The same API, whose chosen methods record a trace when they settle. */
export function tracedDesktopApi(api: DesktopApi, tracer: DesktopTracer): DesktopApi {
  // A disabled tracer costs nothing per call, since the caller gets the very same object back.
  if (!tracer.enabled) return api;
  const wrapped = Object.entries(TRACED_METHODS).map(([name, describe]) => {
    // Looked up once, while wrapping, so a method replaced on the API later is not picked up. It
    // is applied to the original API, which keeps its "this".
    const method = api[name as keyof DesktopApi] as Method;
    const traced: Method = (...args) => {
      const trace: CallTrace<unknown> | undefined = Reflect.apply(describe, undefined, args);
      const call = () => method.apply(api, args);
      // The describer's operation comes later in the spread and so overrides the method's name.
      return trace ? traceCall(tracer, { operation: name, ...trace }, call) : call();
    };
    return [name, traced];
  });
  // The order matters: the wrapped methods must follow the API's own to replace them.
  return {
    ...api,
    ...Object.fromEntries(wrapped),
    async setSelectedAgent(...args) {
      // The tracer learns of the selection only after the API has accepted it; if this rejects,
      // the tracer keeps the previous agent.
      await api.setSelectedAgent(...args);
      tracer.setSelectedAgent(args[0]);
    },
  };
}

async function traceCall(
  tracer: DesktopTracer,
  { operation, onResult, ...detail }: CallTrace<unknown>,
  call: () => Promise<unknown>,
): Promise<unknown> {
  const name = `desktop.${operation}`;
  try {
    const result = await call();
    // Fields from onResult win over those from the arguments; without an onResult the spread adds
    // nothing.
    tracer.event(name, { ...detail, ...onResult?.(result) });
    return result;
  } catch (error) {
    tracer.event(name, { ...detail, error });
    throw error;
  }
}

/** Records the two kinds of broadcast that are traced: a document's change, and an opened citation. */
export function traceBroadcast(tracer: DesktopTracer, event: DesktopEvent): void {
  // A file system event without change details is not traced. Of the details, only version and
  // origin are taken.
  if (event.type === "fs-changed" && event.change) {
    const { version, origin } = event.change;
    tracer.event("desktop.documentChanged", { agentId: event.agentId, input: { version, origin } });
  } else if (event.type === "app-action-requested" && event.action.kind === "open-citation") {
    tracer.event("desktop.citationOpened", { input: { target: event.action.target } });
  }
}
