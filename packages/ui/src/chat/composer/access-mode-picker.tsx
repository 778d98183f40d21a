import { AlertDialog } from "@kyr/core/dialogs/alert-dialog.tsx";
import { Modal, ModalContent } from "@kyr/core/dialogs/modal.tsx";
import type { ListItem, ListOptionState } from "@kyr/core/lists/list-option.tsx";
import { Menu } from "@kyr/core/lists/menu.tsx";
import { Tooltip } from "@kyr/core/tooltip/tooltip.tsx";
import { type AccessMode, AccessModeSchema } from "@kyr/desktop-protocol/records.ts";
import type { IconProps } from "@kyr/icons/drawing.tsx";
import { CheckmarkIcon } from "@kyr/icons/icons-12.tsx";
import { useEffect, useRef, useState } from "react";
import { Glyph } from "../../components/glyph.tsx";
import { useCoverViewers } from "../../lib/covering-dialogs.ts";
import { TOAST_CLEARANCE_ATTRIBUTE } from "../../toasts/toast-clearance.ts";
import { optionSurface, PickerChevron, ToolbarButton } from "./toolbar-button.tsx";

/** What the access-mode picker shows. It keeps no mode of its own. */
export interface AccessModePickerProps {
  readonly mode: AccessMode;
  /** Carries the change out. A throw or a rejection means that it failed, and has been reported. */
  readonly onChange: (next: AccessMode) => unknown;
  /** The job is running, so a change applies from its next turn. */
  readonly applyNextTurn?: boolean;
  readonly disabled?: boolean;
  /** The edge of the trigger that the menu lines up with; "left" by default. */
  readonly align?: "left" | "right";
}

const MODES: readonly ListItem[] = [
  {
    id: "sandboxed",
    label: "Sandboxed",
    description:
      "Edits stay in this task's workspace and internet access is limited to approved services. Reads across your computer, but attempts to avoid secret information.",
  },
  {
    id: "full-access",
    label: "Full access",
    description: "Unrestricted access to files, commands, and the internet",
  },
];

const NEXT_TURN_NOTE =
  "Changes apply before your next turn. A turn already underway keeps its current access.";

const MODES_WITH_NOTE = [{ id: "modes", title: NEXT_TURN_NOTE, children: MODES }];

const WARNING_TONE = "text-orange-700 dark:text-orange-300";

const MENU_LOOK =
  "rounded-lg p-1 *:my-0 *:py-0 [&_header>*]:px-2 [&_header>*]:py-1.5 [&_header>*]:font-normal [&_header>*]:text-[11px] [&_header>*]:text-muted-foreground";

const MENU_WIDTH_PX = 320;
/** The menu's width for a chat of minimum width at the window's edge. */
const NARROW_MENU_WIDTH_PX = 256;
const WINDOW_MARGIN_PX = 12;

/** Shows and changes how much the agent may do. Full access has to be confirmed first. */
export function AccessModePicker({
  mode,
  onChange,
  applyNextTurn = false,
  disabled = false,
  align = "left",
}: AccessModePickerProps) {
  const [confirming, setConfirming] = useState(false);
  const [pending, setPending] = useState(false);
  const [fit, setFit] = useState({ isNarrow: false, shift: 0 });
  const rootRef = useRef<HTMLDivElement>(null);
  const isFocusOwed = useRef(false);
  const isDisabled = disabled || pending;

  // The trigger is disabled during a change, so the closing menu or dialog can't hand the focus back.
  useEffect(() => {
    if (confirming || isDisabled || !isFocusOwed.current) return;
    isFocusOwed.current = false;
    // The person may have gone on writing while the change was under way. The window may have given the lost focus to
    // another control meanwhile.
    const isWriting = document.activeElement?.matches("textarea, input");
    if (!isWriting) rootRef.current?.querySelector("button")?.focus();
  }, [confirming, isDisabled]);

  async function apply(next: AccessMode) {
    setPending(true);
    try {
      await onChange(next);
      setConfirming(false);
    } catch {
      // The host has reported the failure. An open confirmation stays for another try.
    } finally {
      setPending(false);
    }
  }

  function choose(key: unknown) {
    const next = AccessModeSchema.safeParse(key).data;
    if (next === undefined || next === mode) return;
    isFocusOwed.current = true;
    if (next === "full-access") setConfirming(true);
    else void apply(next);
  }

  const isFull = mode === "full-access";
  const label = isFull ? "Full access" : "Sandboxed";
  return (
    <div ref={rootRef} className="flex">
      <Menu
        items={applyNextTurn ? MODES_WITH_NOTE : MODES}
        placement={align === "right" ? "top end" : "top start"}
        offset={4}
        crossOffset={align === "right" ? 0 : fit.shift}
        onOpenChange={(isOpen) => isOpen && setFit(menuFit(rootRef.current!))}
        selectionMode="single"
        selectedKeys={[mode]}
        disallowEmptySelection
        onAction={choose}
        isDisabled={isDisabled}
        contentClassName={`${MENU_LOOK} ${fit.isNarrow ? "w-64" : "w-80"}`}
        renderOption={renderMode}
        renderTrigger={({ buttonProps: { className: _, ...buttonProps }, ref }) => (
          <Tooltip text={label}>
            <ToolbarButton
              {...buttonProps}
              ref={ref}
              spokenText="Choose access mode"
              tone={isFull ? WARNING_TONE : undefined}
            >
              <ShieldGlyph />
              <span className={isFull ? undefined : "@max-md:hidden"}>{label}</span>
              <PickerChevron />
            </ToolbarButton>
          </Tooltip>
        )}
      />
      {confirming && (
        <FullAccessConfirmation
          applyNextTurn={applyNextTurn}
          pending={pending}
          onConfirm={() => void apply("full-access")}
          onCancel={() => pending || setConfirming(false)}
        />
      )}
    </div>
  );
}

/**
 * Fits the menu within the composer's right edge, because the document view next to it would cover
 * the menu.
 */
function menuFit(trigger: Element): { isNarrow: boolean; shift: number } {
  const composer = trigger.closest(`[${TOAST_CLEARANCE_ATTRIBUTE}]`);
  const right = composer?.getBoundingClientRect().right ?? innerWidth;
  const isNarrow = right < MENU_WIDTH_PX + WINDOW_MARGIN_PX;
  const width = isNarrow ? NARROW_MENU_WIDTH_PX : MENU_WIDTH_PX;
  return { isNarrow, shift: Math.min(0, right - width - trigger.getBoundingClientRect().left) };
}

function renderMode({ id, label, description }: ListItem, state: ListOptionState) {
  const isFull = id === "full-access";
  return (
    <div
      className={`flex gap-2 p-2 ${optionSurface(state)} ${isFull ? "text-orange-800 dark:text-orange-400" : "text-foreground"}`}
    >
      <span className="mt-1 w-3 shrink-0">{state.isSelected && <CheckmarkIcon size={12} />}</span>
      <div>
        <div className="font-medium text-[13px] leading-5">{label}</div>
        <div className={`text-xs ${isFull ? WARNING_TONE : "text-muted-foreground"}`}>
          {description}
        </div>
      </div>
    </div>
  );
}

interface FullAccessConfirmationProps {
  readonly applyNextTurn: boolean;
  readonly pending: boolean;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

function FullAccessConfirmation(props: FullAccessConfirmationProps) {
  const { applyNextTurn, pending, onConfirm, onCancel } = props;
  useCoverViewers();
  const dialogRef = useRef<HTMLElement>(null);

  function confirm() {
    // The button is about to be disabled, and would drop the focus out of the dialog.
    dialogRef.current?.focus();
    onConfirm();
  }

  return (
    <Modal isOpen onOpenChange={onCancel}>
      <ModalContent isDismissable={false} isKeyboardDismissDisabled={pending}>
        <AlertDialog
          ref={dialogRef}
          className="w-md max-w-[calc(100vw-3rem)] rounded-lg p-2 [&_h3]:font-semibold [&_h3]:text-base"
          title="Turn on Full Access?"
          icon={WarningShield}
          showCloseButton={false}
          message={<FullAccessWarning applyNextTurn={applyNextTurn} />}
          // The floating chat is shorter than the dialog, so the dialog scrolls under its buttons.
          buttonsClassName="sticky -bottom-2 -mt-2 bg-card pt-2"
          cancelLabel="Cancel"
          onCancel={onCancel}
          autoFocusButton="cancel"
          primaryActionLabel={pending ? "Applying…" : "Confirm full access"}
          primaryActionClassName="bg-orange-700 text-white enabled:hover:bg-orange-800 disabled:opacity-60"
          isPrimaryActionDisabled={pending}
          onPrimaryAction={confirm}
        />
      </ModalContent>
    </Modal>
  );
}

function FullAccessWarning({ applyNextTurn }: { readonly applyNextTurn: boolean }) {
  return (
    <div className="flex flex-col gap-3 text-[13px] leading-normal">
      <p>
        The agent will be able to run commands, use the internet, and create, edit, upload, or
        delete files anywhere on this computer without asking first.
      </p>
      <div className="flex flex-col gap-2 rounded-md bg-foreground/5 p-3 text-muted-foreground text-xs leading-normal">
        <p className="font-medium text-foreground">
          This includes files and folders, terminal commands, and internet and connected apps.
        </p>
        <p>
          Full access can expose sensitive data or follow unsafe instructions in documents and
          websites.
        </p>
        <p>
          If Share chats is on, the files and command output the agent reads are included in what's
          shared with Veltrane.
        </p>
        {applyNextTurn && (
          <p>
            It will take effect before your next turn. A turn already in progress keeps its current
            access.
          </p>
        )}
      </div>
    </div>
  );
}

function ShieldGlyph({ size, className }: Pick<IconProps, "size" | "className">) {
  return (
    <Glyph size={size} className={className}>
      <path d="M12 2.75 4.5 5.5v6c0 4.6 3 8.1 7.5 9.75 4.5-1.65 7.5-5.15 7.5-9.75v-6z" />
    </Glyph>
  );
}

function WarningShield({ size }: IconProps) {
  return <ShieldGlyph size={size} className={WARNING_TONE} />;
}
