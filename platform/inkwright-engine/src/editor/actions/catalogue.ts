import { chordOfShortcut, keyChord, shortcutLabel } from "@kyr/node-kit/key-chord.ts";
import type { Action, ActionContext, MenuItem } from "./action.ts";
import { DOCUMENT_ACTIONS } from "./document-actions.ts";
import { INSERT_ACTIONS } from "./insert-actions.ts";
import { LAYOUT_ACTIONS } from "./layout-actions.ts";
import { REVIEW_ACTIONS } from "./review-actions.ts";
import { TEXT_ACTIONS } from "./text-actions.ts";

/**
 * An action as a host lists it. An entry with neither a handler nor a built-in action is never
 * offered.
 */
export interface ActionEntry {
  id: string;
  label: string;
  description?: string;
  /** Key chords such as "Mod+Shift+L". */
  shortcuts?: readonly string[];
  capabilities?: readonly string[];
  handler?(): unknown;
}

const BUILT_IN = new Map(
  Object.entries({
    ...DOCUMENT_ACTIONS,
    ...TEXT_ACTIONS,
    ...LAYOUT_ACTIONS,
    ...INSERT_ACTIONS,
    ...REVIEW_ACTIONS,
  }),
);

/** The actions of one editor: the built-in ones, under the labels and chords of the host's list. */
export class Catalogue {
  readonly context: ActionContext;
  /**
   * Some pages may not save downloads, so the download actions are offered only when a host lists
   * them.
   */
  #listed = new Map([...BUILT_IN].filter(([id]) => !id.startsWith("document.export")));

  constructor(context: ActionContext) {
    this.context = context;
  }

  /** Replaces the list. */
  setEntries(entries: readonly ActionEntry[]): void {
    this.#listed = new Map(
      entries.flatMap(({ id, label, shortcuts = [], handler }) => {
        const own = BUILT_IN.get(id);
        const action = handler ? { run: () => handler() } : own;
        const chords =
          shortcuts.length > 0 ? [...new Set([...shortcuts, ...(own?.shortcuts ?? [])])] : [];
        return action ? [[id, { ...action, label, shortcuts: chords }] as const] : [];
      }),
    );
  }

  /** The action with this id. A built-in control works whether or not the host lists its action. */
  get(id: string): Action | undefined {
    return this.#listed.get(id) ?? BUILT_IN.get(id);
  }

  /** Whether the action can run now. */
  isEnabled(action: Action): boolean {
    const { mode } = this.context.session;
    if (action.edits && (mode === "view" || (mode === "review" && action.edits === "untrackable")))
      return false;
    return !action.isAvailable || Boolean(action.isAvailable(this.context));
  }

  /** The listed action that has this key press as a chord. */
  forKey(event: KeyboardEvent): Action | undefined {
    const chord = keyChord(event);
    return this.#listed
      .values()
      .find(({ shortcuts }) => shortcuts?.some((each) => chordOfShortcut(each) === chord));
  }

  /** Menu entries for groups of actions. What can't be tracked is left out in review mode. */
  menuOf(groups: readonly (readonly string[])[]): MenuItem[] {
    const isOffered = ({ edits }: Action) =>
      edits !== "untrackable" || this.context.session.mode !== "review";
    return groups.flatMap((ids) =>
      ids
        .flatMap((id) => this.get(id) ?? [])
        .filter(isOffered)
        .map((action, index) => ({ ...this.#itemOf(action), startsGroup: index === 0 })),
    );
  }

  /** An entry for every listed action that can run now. */
  enabledItems(): MenuItem[] {
    return [...this.#listed]
      .filter(([id, action]) => id !== "view.open-command-palette" && this.isEnabled(action))
      .map(([, action]) => this.#itemOf(action));
  }

  #itemOf(action: Action): MenuItem {
    const { context } = this;
    const { label, shortcuts: [chord] = [], run, choices } = action;
    return {
      label: action.labelAt?.(context) ?? label,
      hint: chord && shortcutLabel(chord),
      disabled: !this.isEnabled(action),
      checked: action.isActive?.(context),
      run: run && (() => run(context)),
      choices: choices && (() => choices(context)),
    };
  }
}
