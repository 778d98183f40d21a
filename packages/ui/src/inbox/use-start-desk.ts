/*
 * Holds what the person gathers for a new job and turns their actions into changes of one reducer
 * state. Choosing, dropping and staging are asynchronous, so their results are applied as changes
 * to the latest state, and a superseded sample or listing is ignored. The request's text lives
 * apart in a draft, which may belong to the caller, while the sample's question stays in the state
 * as a suggestion. An effect lists the chosen folder whenever the place or the filter changes.
 */
import { classifyDocument, resolveViewerKind } from "@kyr/agent-protocol/documents.ts";
import type { DeskFile } from "@kyr/desktop-protocol/results.ts";
import {
  useEffect,
  useEffectEvent,
  useReducer,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { createDraft } from "../lib/draft.ts";
import { errorMessage } from "../lib/error-message.ts";
import { carriesFiles, useDocumentDrop } from "../lib/use-document-drop.ts";
import type { NewJobComposerProps } from "./start-screen-props.ts";
import {
  changeStartState,
  initialStartState,
  refuseIntoFolder,
  SAMPLE_QUESTION,
  type StartChange,
  type StartState,
  WITHOUT_SAMPLE,
  withDocuments,
} from "./start-state.ts";

type Change = (change: StartChange) => void;

/** The start screen's state, and every way in which something gets on its desk or off it. */
export function useStartDesk(props: NewJobComposerProps) {
  const { initialDocument, onInitialDocumentUsed, onDropDocuments } = props;
  // Created once and used only when the caller passes no draft of its own.
  const [ownRequest] = useState(createDraft);
  const { request = ownRequest } = props;
  const written = useSyncExternalStore(request.subscribe, request.read);
  const [state, change] = useReducer(changeStartState, initialDocument, initialStartState);
  /**
   * Incremented by any action that supersedes staging the sample, so that its late result is
   * dropped.
   */
  const sampleAttempt = useRef(0);

  // The reducer has read the document as its initial value by now, so its owner can be told that
  // it was taken.
  useEffect(() => {
    if (initialDocument !== undefined) onInitialDocumentUsed?.();
  }, [initialDocument, onInitialDocumentUsed]);

  useFolderListing(state, change, props.onDeskListing);

  async function stageSample(): Promise<void> {
    if (!props.onPrepareSample || state.sampleState === "loading") return;
    const attempt = ++sampleAttempt.current;
    change({ sampleState: "loading" });
    // Settling instead of throwing keeps a failure behind the same attempt check as a success, so
    // a cancelled sample can't turn to "failed" later.
    const [{ status }] = await Promise.allSettled([props.onPrepareSample()]);
    if (attempt !== sampleAttempt.current) return;
    if (status === "rejected") change({ sampleState: "failed" });
    else change({ sampleState: "ready", suggestedRequest: SAMPLE_QUESTION });
  }

  // Runs one addition of documents: refuses it while a folder is chosen, otherwise counts it as
  // pending until its check has ended. A check that gives null adds nothing and reports no error.
  async function add(check: () => Promise<string[] | null>): Promise<void> {
    const refusal = refuseIntoFolder(state);
    if (refusal) return change(refusal);
    sampleAttempt.current++;
    // A ready sample stays until documents really arrive, so a cancelled chooser doesn't lose it.
    // A loading one goes back to idle, because its result will now be dropped.
    change(({ sampleState, pendingChecks }) => ({
      dropError: undefined,
      sampleState: sampleState === "ready" ? "ready" : "idle",
      pendingChecks: pendingChecks + 1,
    }));
    try {
      const paths = await check();
      // The paths are merged into the latest state, not the one from before the check, so a folder
      // chosen meanwhile refuses them and parallel additions keep each other's documents.
      if (paths) change((latest) => withDocuments(latest, paths));
    } catch (error) {
      change({ dropError: errorMessage(error) });
    }
    // Additions can overlap, so each takes back only its own count: two of them go 0, 1, 2, 1, 0.
    change(({ pendingChecks }) => ({ pendingChecks: pendingChecks - 1 }));
  }

  function cancelSample(): void {
    sampleAttempt.current++;
    change(WITHOUT_SAMPLE);
  }

  function openFolder(folder: string): void {
    cancelSample();
    // The subfolder and filter are reset explicitly because the reducer does so only when the
    // folder differs, and the same folder may be opened again.
    change({ folder, directory: "", filter: "", documents: [], dropError: undefined });
  }

  async function browse(): Promise<void> {
    change({ browsing: true });
    // The flag is cleared even if the chooser fails; a null path leaves the desk as it was.
    const path = await props.onBrowse().finally(() => change({ browsing: false }));
    if (path !== null) openFolder(path);
  }

  function openDeskFile(file: DeskFile): void {
    const kind = resolveViewerKind(file.absolutePath, classifyDocument(file.absolutePath));
    // Only these two kinds open in the preview, and only if the host offers one; other files go to
    // the host.
    if (props.preview && (kind === "pdf" || kind === "inkwright")) change({ previewing: file });
    else props.onOpenDocument?.(file.absolutePath);
  }

  const { onChooseDocument } = props;
  // Stays undefined without a chooser in the host, so the screen can tell that there is none.
  const chooseDocument =
    onChooseDocument &&
    (() => add(() => onChooseDocument().then((path) => (path === null ? null : [path]))));
  const drop = useWindowDrop(onDropDocuments && ((files) => add(() => onDropDocuments(files))));

  return {
    ...state,
    ...drop,
    state,
    change,
    message: written || state.suggestedRequest,
    // Keeps the text in one place at a time, the draft or the suggestion. Emptying the box clears
    // both, so the sample's question doesn't come back by itself.
    changeMessage(text: string) {
      // An edit that is taken back leaves the question to the sample.
      const isSuggested = state.sampleState === "ready" && text === SAMPLE_QUESTION;
      change({ suggestedRequest: isSuggested ? text : "" });
      request.set(isSuggested ? "" : text);
    },
    checking: state.pendingChecks > 0,
    /** A chooser is open or documents are being checked. */
    busy: state.browsing || state.pendingChecks > 0,
    requestFiles: state.scope.files,
    requestFolders: state.scope.folders,
    stageSample,
    cancelSample,
    openFolder,
    browse,
    chooseDocument,
    openDeskFile,
    // The reducer also drops the removed path from the request's scope. An undefined path removes
    // nothing.
    removeDocument: (path: string | undefined) =>
      change(({ documents }) => ({ documents: documents.filter((each) => each !== path) })),
    changeDirectory: (directory: string) => change({ directory, filter: "" }),
    clearDesk: () => change({ folder: "", documents: [] }),
  };
}

/**
 * Lists the directory on screen. If a subfolder can't be listed, returns to the top folder; if that
 * can't be listed, clears the chosen folder.
 */
function useFolderListing(
  { folder, directory, filter }: StartState,
  change: Change,
  list: NewJobComposerProps["onDeskListing"],
): void {
  useEffect(() => {
    if (folder === "" || !list) return;
    let isCurrent = true;
    // Changing the place runs this effect again, so a failed subfolder leads to a new listing of
    // the top folder without a retry here.
    const retreat = directory === "" ? { folder: "" } : { directory: "", filter: "" };
    (directory === "" && filter === "" ? list(folder) : list(folder, { directory, filter })).then(
      (folderDesk) => isCurrent && change({ folderDesk }),
      (error) => isCurrent && change({ ...retreat, dropError: errorMessage(error) }),
    );
    // Runs before the next listing and on unmount, so an answer for a place that was left can't
    // appear under the new one.
    return () => {
      isCurrent = false;
    };
  }, [folder, directory, filter, change, list]);
}

/** A drop zone that also takes the files which are dropped anywhere else in the window. */
function useWindowDrop(onFiles: ((files: File[]) => void) | undefined) {
  const { over, dropZoneProps } = useDocumentDrop(onFiles);
  const zone = useRef<HTMLDivElement>(null);
  // An effect event sees the latest handler, so the window listener can be attached once and
  // needn't follow each render.
  const onWindowDrop = useEffectEvent((event: DragEvent) => {
    // The zone has its own drop handling; taking its drops here too would add the files twice.
    const isInZone = event.target instanceof Node && zone.current?.contains(event.target);
    if (!onFiles || isInZone || !carriesFiles(event)) return;
    // Keeps the browser from opening the dropped file in place of the page.
    event.preventDefault();
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length > 0) onFiles(files);
  });
  useEffect(() => {
    const listener = (event: DragEvent) => onWindowDrop(event);
    window.addEventListener("drop", listener);
    return () => window.removeEventListener("drop", listener);
  }, []);
  return { over, dropZoneProps: { ...dropZoneProps, ref: zone } };
}
