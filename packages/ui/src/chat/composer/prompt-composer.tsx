import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { type KeyboardEvent, type Ref, useImperativeHandle, useLayoutEffect, useRef } from "react";
import { TOAST_CLEARANCE_ATTRIBUTE } from "../../toasts/toast-clearance.ts";
import { AccessModePicker, type AccessModePickerProps } from "./access-mode-picker.tsx";
import { AddMenu, type AddMenuProps } from "./add-menu.tsx";
import { AttachmentCards, type ComposerAttachments } from "./attachment-cards.tsx";
import { ModelPicker, type ModelPickerProps } from "./model-picker.tsx";
import { type ComposerScope, ScopeChips } from "./scope-chips.tsx";
import { type ComposerWorkspace, WorkspaceChooser } from "./workspace-chooser.tsx";

/** The button at the end of the composer's toolbar. */
export interface ComposerAction {
  readonly kind: "submit" | "stop";
  readonly label: string;
  readonly disabled?: boolean;
  readonly onClick: () => void;
}

/** What the composer shows. A part whose record is absent is left out. */
export interface PromptComposerProps extends AddMenuProps {
  readonly workspace?: ComposerWorkspace;
  readonly message: string;
  readonly onMessageChange: (text: string) => void;
  /** Called for Enter without Shift, also for a blank text or a disabled action. */
  readonly onEnter: () => void;
  readonly placeholder?: string;
  /** The accessible name of the text field. */
  readonly inputLabel?: string;
  /** Tight spacing, and a field that grows with its text from one line to a few. */
  readonly compact?: boolean;
  readonly autoFocus?: boolean;
  readonly inputRef?: Ref<HTMLTextAreaElement>;
  readonly inputDisabled?: boolean;
  /** Files are being dragged over the caller's drop zone. */
  readonly dropOver?: boolean;
  readonly attachments?: ComposerAttachments;
  readonly scope?: ComposerScope;
  readonly access?: AccessModePickerProps;
  readonly model?: ModelPickerProps;
  readonly action: ComposerAction;
}

/** The box in which a request is written. The caller owns the text and everything that goes with it. */
export function PromptComposer(props: PromptComposerProps) {
  const { workspace, compact, dropOver, attachments, scope, access, model } = props;
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(props.inputRef, () => fieldRef.current!, []);

  // A field that appears with a text in it, such as half a message, has its caret at the start.
  useLayoutEffect(() => {
    const field = fieldRef.current!;
    field.setSelectionRange(field.value.length, field.value.length);
  }, []);

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    props.onEnter();
  }

  /** The pressed button is about to go away, and would take the focus with it. */
  function refocusing<Item>(remove: (item: Item) => void) {
    return (item: Item) => {
      fieldRef.current?.focus();
      remove(item);
    };
  }

  const border = dropOver
    ? "border-primary border-dashed"
    : "has-[textarea:focus]:border-border-strong has-[textarea:focus]:shadow-sm";
  return (
    <div {...{ [TOAST_CLEARANCE_ATTRIBUTE]: "" }} className="@container flex flex-col">
      {workspace && <WorkspaceChooser {...workspace} />}
      <div
        className={`relative flex flex-col rounded-lg border bg-card shadow-xs transition-colors ${border}`}
      >
        {attachments && (
          <AttachmentCards
            {...attachments}
            onRemove={attachments.onRemove && refocusing(attachments.onRemove)}
          />
        )}
        {scope && <ScopeChips items={scope.items} onRemove={refocusing(scope.onRemove)} />}
        <textarea
          ref={fieldRef}
          rows={1}
          value={props.message}
          placeholder={props.placeholder}
          aria-label={props.inputLabel}
          // biome-ignore lint/a11y/noAutofocus: the start screen exists to take this text
          autoFocus={props.autoFocus}
          disabled={props.inputDisabled}
          onChange={(event) => props.onMessageChange(event.target.value)}
          onKeyDown={onKeyDown}
          className={`w-full resize-none bg-transparent text-foreground outline-none placeholder:truncate placeholder:text-text-placeholder disabled:opacity-60 ${
            compact
              ? "field-sizing-content max-h-[min(10rem,30vh)] min-h-10 px-3 py-2.5 text-sm"
              : "h-28 px-4 py-3.5 text-[15px] leading-normal"
          }`}
        />
        <div
          className={`flex flex-wrap items-center gap-1 border-border/60 border-t ${compact ? "p-1.5" : "p-2.5"}`}
        >
          <AddMenu
            onChooseDocument={props.onChooseDocument}
            addDocumentDisabled={props.addDocumentDisabled}
            onOpenMcpServers={props.onOpenMcpServers}
          />
          {access && <AccessModePicker {...access} />}
          <div className="flex min-w-0 flex-1 basis-36 items-center justify-end gap-1.5">
            {model && model.options.length > 0 && (
              <ModelPicker {...model} onType={() => fieldRef.current?.focus()} />
            )}
            {/* Each action has a button of its own, so that a press on one never ends on the other. */}
            <ComposerButton key={props.action.kind} {...props.action} />
          </div>
        </div>
      </div>
    </div>
  );
}

function ComposerButton({ kind, label, disabled, onClick }: ComposerAction) {
  const isStop = kind === "stop";
  return (
    <ActionButton
      variant={isStop ? "secondary" : "primary"}
      className="ui-compact min-w-16 shrink-0 disabled:text-text-disabled"
      aria-label={isStop ? "Stop the running agent" : undefined}
      isDisabled={disabled}
      // The second click of a double click on "Send" lands on "Stop".
      onClick={({ detail }) => (isStop && detail === 2 ? undefined : onClick())}
      label={
        <>
          {isStop && <span aria-hidden className="size-2 rounded-[1px] bg-current" />}
          {label}
        </>
      }
    />
  );
}
