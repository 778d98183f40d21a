/*
 * Draws the button that names the model in use, and the popover in which model and reasoning
 * effort are chosen. The owner holds both values: a press in the effort section or the list goes
 * up through one `onChange`, and shows here once the owner passes new props. The picker's own
 * state is whether it is open and whether something was chosen since it opened. That second flag
 * changes how it is left: the popover turns non-modal, a click outside closes it, and a typed
 * letter closes it and hands over to `onType`.
 */
import { ToggleButton } from "@kyr/core/buttons/toggle-button.tsx";
import { Dialog } from "@kyr/core/dialogs/dialog.tsx";
import type { ListItem, ListOptionState, ListSectionItem } from "@kyr/core/lists/list-option.tsx";
import { UNSAFE_ListBox } from "@kyr/core/lists/unsafe-list-box.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "@kyr/core/popover/popover.tsx";
import { DEFAULT_THINKING_LEVEL } from "@kyr/desktop-protocol/records.ts";
import type { ModelOption } from "@kyr/desktop-protocol/results.ts";
import { CheckmarkIcon } from "@kyr/icons/icons-12.tsx";
import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { TOAST_CLEARANCE_ATTRIBUTE } from "../../toasts/toast-clearance.ts";
import { cheapestGatewayRate, GATEWAY_PROVIDER, priceOf } from "./model-prices.ts";
import { optionSurface, PickerChevron, ToolbarButton } from "./toolbar-button.tsx";

/** What the model picker shows. It keeps no choice of its own. */
export interface ModelPickerProps {
  readonly options: readonly ModelOption[];
  /**
   * An id that matches no option counts as no choice: the button reads "Model" and the effort
   * section is left out.
   */
  readonly modelId?: string;
  /** The level in use; `DEFAULT_THINKING_LEVEL` when absent. */
  readonly thinkingLevel?: string;
  /** Called whenever a model or level is chosen, even the current one. */
  readonly onChange: (modelId: string, thinkingLevel: string) => void;
  /**
   * The button is also disabled when `options` is empty.
   */
  readonly disabled?: boolean;
  /** Called for a letter that is typed after a choice: it is to go where this moves the focus. */
  readonly onType?: () => void;
}

/**
 * Section titles by provider id. A provider that is missing here is titled with its raw id.
 */
const PROVIDER_LABEL = new Map([
  ["ollama", "Ollama"],
  ["anthropic", "Anthropic"],
  ["openai-codex", "ChatGPT"],
  [GATEWAY_PROVIDER, "Tavri AI Gateway"],
]);

/**
 * Keyed by model id, but looked up for gateway models alone, so another provider's model with the
 * same id gets no tag.
 */
const GATEWAY_TAG = new Map([
  ["veltrane-s", "Fast"],
  ["veltrane-m", "Balanced"],
  ["veltrane-l", "Smartest"],
]);

const CAPTION = "font-medium text-[11px] text-muted-foreground";

/**
 * Names the model in use, and opens a popover that stays open while model and effort are chosen. Whoever
 * writes on after that has left it.
 */
export function ModelPicker({ onChange: report, onType, ...props }: ModelPickerProps) {
  const { options, modelId, thinkingLevel, disabled = false } = props;
  const [isOpen, setOpen] = useState(false);
  // Set by the first choice and reset in `onOpenChange`. `writeOn` and the click listener close
  // the popover without resetting it, so it is the next opening that clears it.
  const [hasChosen, setChosen] = useState(false);
  const onChange: ModelPickerProps["onChange"] = (...choice) => {
    setChosen(true);
    report(...choice);
  };
  function writeOn(event: KeyboardEvent): void {
    // One character that is not a space, without Ctrl, Meta or Alt: "W" and "7" pass, while
    // "Enter", "Tab" and " " go on to operate the buttons and the list.
    const isLetter = /^[^ ]$/u.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey;
    if (!isLetter || !hasChosen || !onType) return;
    // This runs in the capture phase, so the controls inside the popover do not get to handle the
    // letter as well.
    event.stopPropagation();
    // The closing is rendered synchronously, before `onType` moves the focus. The key's default
    // action is not prevented, so the browser then types the letter into the field that has the
    // focus.
    flushSync(() => setOpen(false));
    onType();
  }
  const content = useRef<HTMLDivElement>(null);
  // Listens only while the popover is open after a choice, which is when it is non-modal. The
  // cleanup removes the listener on closing and on unmounting.
  useEffect(() => {
    if (!isOpen || !hasChosen) return;
    const leave = ({ target }: Event) => {
      // The click is not stopped or prevented, so it also does its work on whatever was clicked.
      if (!content.current?.contains(target as Node)) setOpen(false);
    };
    document.addEventListener("click", leave);
    return () => document.removeEventListener("click", leave);
  }, [isOpen, hasChosen]);
  const current = options.find(({ id }) => id === modelId);
  const label = triggerLabel(current, thinkingLevel);
  return (
    <Popover
      type="dialog"
      isOpen={isOpen}
      onOpenChange={(opens) => {
        // Each opening starts modal again, with typed letters left to the list until something is
        // chosen.
        setChosen(false);
        setOpen(opens);
      }}
    >
      <PopoverTrigger>
        <ToolbarButton
          aria-label={current ? `Model: ${label}. Choose a model.` : "Choose a model"}
          isDisabled={disabled || options.length === 0}
        >
          <span className="truncate">{label}</span>
          <PickerChevron />
        </ToolbarButton>
      </PopoverTrigger>
      <PopoverContent
        placement="top end"
        offset={4}
        contentContainerClassName="rounded-lg"
        // Who has chosen goes on at once: the click that closes the picker counts where it lands.
        isNonModal={hasChosen}
      >
        <Dialog size="content" aria-label="Model and reasoning effort" className="w-72 rounded-lg">
          <div ref={content} {...{ [TOAST_CLEARANCE_ATTRIBUTE]: "" }} onKeyDownCapture={writeOn}>
            {current && (
              <EffortSection
                option={current}
                effort={effortFor(current, thinkingLevel)}
                onChange={(level) => onChange(current.id, level)}
              />
            )}
            <ModelList {...props} onChange={onChange} />
          </div>
        </Dialog>
      </PopoverContent>
    </Popover>
  );
}

/** The level to use with a model: the wanted one where it is offered, else the model's highest. */
export function effortFor(option: ModelOption | undefined, thinkingLevel?: string): string {
  // The last level is taken as the highest, so the levels must be listed in ascending order. A
  // wanted "high" with `["low", "medium"]` gives "medium"; with no levels at all "high" is
  // returned as it is, so the preference outlasts a model that has none.
  const wanted = thinkingLevel ?? DEFAULT_THINKING_LEVEL;
  const levels = option?.thinkingLevels ?? [];
  return levels.includes(wanted) ? wanted : (levels.at(-1) ?? wanted);
}

/**
 * A toggle model still reports real level names: "minimal" is shown as "Off" and every other level
 * as "On".
 */
function levelLabel(level: string, option: ModelOption): string {
  if (option.thinkingControl !== "toggle") return level;
  return level === "minimal" ? "Off" : "On";
}

/**
 * Gives "dear · high" for a model with levels, "local · Thinking Off" for a toggle at "minimal",
 * and the short name alone for a model without levels.
 */
function triggerLabel(option: ModelOption | undefined, thinkingLevel?: string): string {
  if (!option) return "Model";
  if (option.thinkingLevels.length === 0) return option.shortName;
  const prefix = option.thinkingControl === "toggle" ? "Thinking " : "";
  return `${option.shortName} · ${prefix}${levelLabel(effortFor(option, thinkingLevel), option)}`;
}

interface EffortSectionProps {
  readonly option: ModelOption;
  /**
   * Already resolved by `effortFor`, so one of the buttons is pressed even when the wanted level
   * is not offered.
   */
  readonly effort: string;
  readonly onChange: (level: string) => void;
}

/**
 * Shows a button for each level, or a sentence in their place when the model lists none.
 */
function EffortSection({ option, effort, onChange }: EffortSectionProps) {
  const headingId = useId();
  return (
    <section aria-labelledby={headingId} className="flex flex-col gap-1.5 border-b px-3 py-2.5">
      <p id={headingId} className={`${CAPTION} uppercase tracking-wide`}>
        {option.thinkingControl === "toggle" ? "Thinking" : "Reasoning effort"}
      </p>
      {option.thinkingLevels.length === 0 ? (
        <p className="text-muted-foreground text-xs">
          {option.thinkingControl === "default"
            ? "Thinking uses the model default; adjustable levels are unknown."
            : "This model does not expose adjustable reasoning."}
        </p>
      ) : (
        <div className="flex flex-wrap gap-0.5 rounded-md bg-foreground/5 p-0.5">
          {option.thinkingLevels.map((level) => (
            <ToggleButton
              key={level}
              size="sm"
              variant="primary"
              className="min-h-6 flex-auto rounded-sm px-1"
              label={levelLabel(level, option)}
              isSelected={level === effort}
              onPress={() => onChange(level)}
            />
          ))}
        </div>
      )}
    </section>
  );
}

function ModelList({ options, modelId, thinkingLevel, onChange }: ModelPickerProps) {
  // Taken over all options, so that every gateway row is a multiple of the same rate.
  const cheapest = cheapestGatewayRate(options);
  // Model ids must be unique across providers, because the first match wins.
  const optionOf = (id: unknown) => options.find((option) => option.id === id);
  // Sections come in the order in which their providers first appear in `options`, and the models
  // keep their order within each. A provider's models need not be adjacent.
  const sections = [...Map.groupBy(options, ({ provider }) => provider)].map(([id, group]) => ({
    id,
    title: PROVIDER_LABEL.get(id) ?? id,
    children: group.map((option) => ({ id: option.id, label: option.name })),
  }));
  const renderSectionHeader = ({ id, title }: ListSectionItem) => (
    <div className={`flex justify-between gap-3 px-2 pt-2 pb-1 ${CAPTION}`}>
      <span className="uppercase tracking-wide">{title}</span>
      {id === GATEWAY_PROVIDER && cheapest !== undefined && <span>Relative cost</span>}
    </div>
  );
  const renderOption = ({ id }: ListItem, state: ListOptionState) => {
    // List items carry just an id and a label, so the full option is looked up again for its price
    // and tag.
    const option = optionOf(id);
    return option && <ModelRow option={option} price={priceOf(option, cheapest)} state={state} />;
  };
  return (
    <UNSAFE_ListBox
      aria-label="Models"
      className="low-window:max-h-none max-h-72 p-1"
      items={sections}
      selectionMode="single"
      selectedKeys={modelId === undefined ? [] : [modelId]}
      escapeKeyBehavior="none"
      onSelectionChange={(keys) => {
        // Pressing the selected row empties the selection.
        const [chosenId = modelId] = keys;
        // An emptied selection falls back to `modelId`, so pressing the current row reports it
        // once more. The effort is fitted to the chosen model before it is reported.
        const chosen = optionOf(chosenId);
        if (chosen) onChange(chosen.id, effortFor(chosen, thinkingLevel));
      }}
      showSectionHeader
      renderSectionHeader={renderSectionHeader}
      renderOption={renderOption}
    />
  );
}

interface ModelRowProps {
  readonly option: ModelOption;
  readonly price: string;
  readonly state: ListOptionState;
}

/**
 * The checkmark's column keeps its width when empty, so the names of all rows line up.
 */
function ModelRow({ option, price, state }: ModelRowProps) {
  const tag = option.provider === GATEWAY_PROVIDER && GATEWAY_TAG.get(option.id);
  return (
    <div className={`flex h-8 items-center gap-2 px-2 text-[13px] ${optionSurface(state)}`}>
      <span className="w-3 shrink-0">{state.isSelected && <CheckmarkIcon size={12} />}</span>
      <span className="min-w-0 flex-1 truncate">
        {option.name}
        {tag && <span className="text-[11px] text-muted-foreground"> · {tag}</span>}
      </span>
      <span className="shrink-0 text-[11px] text-muted-foreground tabular-nums">{price}</span>
    </div>
  );
}
