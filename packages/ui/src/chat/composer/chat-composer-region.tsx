import type { AccessMode } from "@kyr/desktop-protocol/records.ts";
import type { DeskFolder, ModelOption } from "@kyr/desktop-protocol/results.ts";
import { MESSAGE_FIELD } from "@kyr/desktop-protocol/typed-words.ts";
import { memo, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { baseName } from "../../lib/base-name.ts";
import type { Draft, Drafts } from "../../lib/draft.ts";
import { adoptText, focusAtEnd } from "../../lib/text-area.ts";
import type { AccessModePickerProps } from "./access-mode-picker.tsx";
import { folderScopeLabel } from "./desk-request.ts";
import { type ComposerAction, PromptComposer } from "./prompt-composer.tsx";
import { SampleSuggestions } from "./sample-suggestions.tsx";
import type { ComposerScope } from "./scope-chips.tsx";
import { StatusLines } from "./status-lines.tsx";
import type { AddedDocuments, DocumentAddition } from "./use-added-documents.ts";

/** What the owner of a chat supplies for writing in it. A control whose callback is absent is left out. */
export interface ChatComposerProps {
  /** Receives the trimmed text, which is never empty. */
  readonly onSend: (text: string) => void;
  /** The agent is working on a turn. */
  readonly busy?: boolean;
  readonly onStop?: () => void;
  /** What is blocking the agent. */
  readonly notice?: string;
  /** Why the job stopped with an error. */
  readonly failure?: string;
  readonly model?: string;
  readonly thinkingLevel?: string;
  readonly modelOptions?: readonly ModelOption[];
  readonly onModelChange?: (modelId: string, thinkingLevel: string) => void;
  /** "sandboxed" by default. */
  readonly accessMode?: AccessMode;
  /** Nothing is sent until the promise has settled. */
  readonly onAccessModeChange?: (mode: AccessMode) => Promise<unknown>;
  /** The desk documents that the next message is about. */
  readonly selectedDocuments?: readonly string[];
  /** The desk folders that the next message is about. */
  readonly selectedFolders?: readonly DeskFolder[];
  readonly onRemoveSelectedDocument?: (path: string) => void;
  /** The job's folder takes added documents; only then is `onChooseDocument` offered. */
  readonly linkedFiles?: boolean;
  readonly onChooseDocument?: () => DocumentAddition;
  readonly onOpenMcpServers?: () => void;
  /** The job is the sample, which suggests what to try next. */
  readonly sampleAgreement?: boolean;
  /** Leaves the sample for a file of the person's own. */
  readonly onOpenPersonalFile?: () => void;
}

interface ChatComposerRegionProps extends ChatComposerProps {
  readonly drafts: Drafts;
  readonly added: AddedDocuments;
  readonly dropOver: boolean;
  /** The sample job shows its first answer. */
  readonly showsFirstAnswer: boolean;
  /** Called just before `onSend`. */
  readonly onBeforeSend: () => void;
}

/** The status lines and the composer under a transcript. */
export const ChatComposerRegion = memo(function ChatComposerRegion(props: ChatComposerRegionProps) {
  const {
    busy = false,
    added,
    dropOver,
    showsFirstAnswer,
    onChooseDocument,
    modelOptions,
    onModelChange,
  } = props;
  const draft = props.drafts(MESSAGE_FIELD);
  const text = useSyncExternalStore(draft.subscribe, draft.read);
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  // Before React shows it, which puts the caret at the end.
  useEffect(
    () => draft.subscribe(() => fieldRef.current && adoptText(fieldRef.current, draft.read())),
    [draft],
  );
  const { access, accessChanging } = useAccessPicker(props);
  const { send, action, refusedSends } = useSending(props, draft, accessChanging);

  function suggest(prompt: string) {
    draft.set(prompt);
    requestAnimationFrame(() => focusAtEnd(fieldRef.current));
  }

  return (
    <div className="relative flex flex-col gap-2">
      <StatusLines
        dropError={added.error}
        dropOver={dropOver}
        refusedSends={refusedSends}
        accessChanging={accessChanging}
        failure={props.failure}
        notice={props.notice}
      />
      {props.sampleAgreement && (
        <span role="status" className="sr-only">
          {showsFirstAnswer && "Answer available."}
        </span>
      )}
      {props.sampleAgreement && !busy && text === "" && (
        <SampleSuggestions
          showsFirstAnswer={showsFirstAnswer}
          onSuggest={suggest}
          onOpenPersonalFile={props.onOpenPersonalFile}
        />
      )}
      <PromptComposer
        compact
        message={text}
        onMessageChange={draft.set}
        onEnter={send}
        inputRef={fieldRef}
        inputLabel="Message"
        placeholder={placeholderOf(props)}
        dropOver={dropOver}
        attachments={{
          names: added.names,
          adding: added.adding,
          title: "Added to this task's folder",
        }}
        scope={scopeOf(props)}
        onChooseDocument={
          props.linkedFiles && onChooseDocument
            ? () => void added.addDocuments(onChooseDocument)
            : undefined
        }
        addDocumentDisabled={added.adding}
        onOpenMcpServers={props.onOpenMcpServers}
        access={access}
        model={
          modelOptions &&
          onModelChange && {
            options: modelOptions,
            modelId: props.model,
            thinkingLevel: props.thinkingLevel,
            onChange: onModelChange,
          }
        }
        action={action}
      />
    </div>
  );
});

const FRESH_TURN = { stopRequested: false, refusedSends: 0 };

function useSending(props: ChatComposerRegionProps, draft: Draft, accessChanging: boolean) {
  const { busy = false, onStop } = props;
  const [turn, setTurn] = useState(FRESH_TURN);
  if (!busy && turn !== FRESH_TURN) setTurn(FRESH_TURN);
  const prompt = draft.read().trim();

  function send() {
    if (prompt === "" || accessChanging) return;
    if (busy) return setTurn({ ...turn, refusedSends: turn.refusedSends + 1 });
    props.onBeforeSend();
    // Emptied first, because a send that fails at once puts the text back.
    draft.set("");
    props.added.clear();
    props.onSend(prompt);
  }

  function stop() {
    setTurn({ ...turn, stopRequested: true });
    onStop?.();
  }

  const action: ComposerAction =
    busy && onStop
      ? { kind: "stop", label: turn.stopRequested ? "Stopping…" : "Stop", onClick: stop }
      : {
          kind: "submit",
          label: "Send",
          disabled: busy || accessChanging || prompt === "",
          onClick: send,
        };
  return { send, action, refusedSends: turn.refusedSends };
}

function useAccessPicker({ accessMode = "sandboxed", onAccessModeChange }: ChatComposerProps) {
  const [accessChanging, setChanging] = useState(false);
  const access: AccessModePickerProps | undefined = onAccessModeChange && {
    mode: accessMode,
    applyNextTurn: true,
    disabled: accessChanging,
    onChange(mode) {
      setChanging(true);
      return Promise.resolve(mode)
        .then(onAccessModeChange)
        .finally(() => setChanging(false));
    },
  };
  return { access, accessChanging };
}

function scopeOf(props: ChatComposerProps): ComposerScope | undefined {
  const { selectedDocuments, selectedFolders, onRemoveSelectedDocument } = props;
  if (!selectedDocuments && !selectedFolders) return undefined;
  return {
    items: [
      ...(selectedDocuments ?? []).map((path) => ({ path, label: baseName(path) })),
      ...(selectedFolders ?? []).map((folder) => ({
        path: folder.path,
        label: folderScopeLabel(folder),
      })),
    ],
    onRemove: (path) => onRemoveSelectedDocument?.(path),
  };
}

function placeholderOf({
  selectedDocuments = [],
  selectedFolders = [],
}: ChatComposerProps): string {
  const count = selectedDocuments.length;
  if (selectedFolders.length > 0) return "Ask about these selected items…";
  if (count === 0) return "Send a message…";
  return count === 1 ? "Ask about this document…" : `Ask about these ${count} documents…`;
}
