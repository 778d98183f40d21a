/*
 * Wraps the shared prompt composer for the first request. Depending on the mode, the composer
 * either shows the folder and documents itself or leaves them to the desk beside it, and one of
 * two sets of props is spread into it accordingly. The remaining props link it to the `screen`
 * object, which owns the text, the model, the access mode and the scope. For a suitable pair of
 * files and an empty field, a button below offers a ready-made request.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { ReactNode } from "react";
import { folderScopeLabel } from "../chat/composer/desk-request.ts";
import { PromptComposer, type PromptComposerProps } from "../chat/composer/prompt-composer.tsx";
import { baseName } from "../lib/base-name.ts";
import { withoutPath } from "../lib/request-scope.ts";
import type { StartScreen } from "./use-start-screen.ts";

const COMPARE_REQUEST = "Compare these two files and cite the changes that affect their meaning.";

/** The compact composer leaves the height of its field to its caller. */
const GROWING_FIELD = "[&_textarea]:field-sizing-content [&_textarea]:min-h-16";

/** The box in which the first request is written, with its hint and its suggestion. */
export function requestBox(screen: StartScreen): ReactNode {
  // `submit` serves both the Enter key and the Start button. Only the button is tied to
  // `canSubmit` here; the key's handler is passed without that test.
  const { props, message, model, changeMessage, submit } = screen;

  // Fills in the request without sending it, so it can still be edited. The button shows only
  // while the message is empty, so no written text is lost, and it vanishes once this has run.
  function suggestComparison(): void {
    changeMessage(COMPARE_REQUEST);
    // The field still holds the old, empty text at this point. A caret set now would be held at
    // position 0, so it waits for the next frame.
    requestAnimationFrame(() => {
      screen.inputRef.current?.focus();
      // Start and end are equal, which puts the caret after the last character and selects
      // nothing.
      screen.inputRef.current?.setSelectionRange(COMPARE_REQUEST.length, COMPARE_REQUEST.length);
    });
  }

  // The spread comes first in the composer's props, so those named after it win if both set the
  // same one. Without model options the composer gets no `model` at all.
  return (
    <div className={`flex w-full flex-col gap-3 ${screen.mode === "chat" ? "" : GROWING_FIELD}`}>
      <PromptComposer
        {...(screen.mode === "chat" ? propsWithoutDesk(screen) : propsBesideDesk(screen))}
        scope={scopeChips(screen)}
        message={message}
        onMessageChange={changeMessage}
        onEnter={submit}
        inputRef={screen.inputRef}
        autoFocus
        dropOver={screen.over}
        inputLabel={screen.isSampleReady ? "Question" : undefined}
        addDocumentDisabled={screen.busy}
        onOpenMcpServers={props.onOpenMcpServers}
        access={{
          mode: screen.unsafe ? "full-access" : "sandboxed",
          // The screen stores access as a boolean and the composer speaks of modes; this line and
          // the one above translate in both directions.
          onChange: (next) => screen.setUnsafe(next === "full-access"),
        }}
        model={
          props.modelOptions && {
            ...model,
            options: props.modelOptions,
            // Model and thinking level are stored together, so a level is never kept for a model
            // other than the one it was chosen with.
            onChange: (modelId, thinkingLevel) => screen.setChosen({ modelId, thinkingLevel }),
          }
        }
        action={{ kind: "submit", label: "Start", onClick: submit, disabled: !screen.canSubmit }}
      />
      {screen.isSampleReady && (
        <p className="px-1 text-muted-foreground text-xs">
          Press Return to start. Shift-Return adds a line. Running the sample uses your signed-in
          account and may use credits.
        </p>
      )}
      {message === "" && isComparable(screen) && (
        <ActionButton
          variant="secondary"
          label="Compare these files"
          className="ui-compact self-start"
          onPress={suggestComparison}
        />
      )}
    </div>
  );
}

function propsBesideDesk({
  requestFiles,
  requestFolders,
}: StartScreen): Partial<PromptComposerProps> {
  // One folder together with a file, or nothing selected at all, gets the wording for several
  // things.
  const isOneFolder = requestFolders.size === 1 && requestFiles.size === 0;
  return {
    compact: true,
    placeholder: isOneFolder
      ? "What do you need done with this folder?"
      : "What do you need done with these?",
  };
}

/** Without a desk, the composer's own tab and cards show the folder and the documents. */
function propsWithoutDesk(screen: StartScreen): Partial<PromptComposerProps> {
  // Folder and documents exclude each other: the folder tab is offered only while there are no
  // documents, and the document chooser only while there is no folder.
  const { folder, documents, browsing, checking, browse } = screen;
  return {
    placeholder: "What do you need help with?",
    workspace:
      documents.length === 0
        ? { workspaceRoot: folder, browsing, busy: checking, onBrowse: browse }
        : undefined,
    attachments: {
      names: documents.map(baseName),
      adding: checking,
      title:
        "The agent edits these documents where they are. A task working on documents cannot also work in a folder.",
      // The composer knows the cards by position only. The names are mapped from `documents` in
      // the same order, so the index leads back to the right path.
      onRemove: (index) => screen.removeDocument(documents[index]),
    },
    onChooseDocument: folder === "" ? screen.chooseDocument : undefined,
  };
}

function scopeChips({
  requestFiles,
  requestFolders,
  change,
}: StartScreen): PromptComposerProps["scope"] {
  // Files come before folders. Both carry a path, by which a chip is removed again.
  return {
    items: [
      ...requestFiles.values().map((path) => ({ path, label: baseName(path) })),
      ...requestFolders.values().map((folder) => ({ ...folder, label: folderScopeLabel(folder) })),
    ],
    // Works on the latest scope, so removing two chips in quick succession removes both.
    onRemove: (path) => change((latest) => ({ scope: withoutPath(latest.scope, path) })),
  };
}

/** Whether the request is about exactly two PDFs or exactly two Word files. */
function isComparable({ requestFiles, requestFolders, documents }: StartScreen): boolean {
  // Selected files narrow the request; with none selected, it is about all documents on the desk.
  const paths = requestFiles.size > 0 ? [...requestFiles] : documents;
  // A folder in the request rules the comparison out, even beside two matching files.
  if (paths.length !== 2 || requestFolders.size > 0) return false;
  // Both paths must share one ending, in any letter case: "A.PDF" and "b.pdf" match, while "a.pdf"
  // and "b.docx" don't, and neither do two ".doc" files.
  return [".pdf", ".docx"].some((end) => paths.every((path) => path.toLowerCase().endsWith(end)));
}
