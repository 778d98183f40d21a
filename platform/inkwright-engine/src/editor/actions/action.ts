import type { Editing } from "../../edits/editing.ts";
import type { Anchor } from "../../model/anchors.ts";
import type { PackageState } from "../../package/package.ts";
import type { Command } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";

/** An entry of a menu. It runs something, or opens the entries that `choices` returns. */
export interface MenuItem {
  label: string;
  /** A key chord, shown beside the label. */
  hint?: string;
  checked?: boolean;
  disabled?: boolean;
  /** Draws the entry as a patch of this colour. */
  swatch?: string;
  /** CSS for the label, so that it previews the choice. */
  preview?: string;
  /** Puts a line above the entry. */
  startsGroup?: boolean;
  run?(): unknown;
  choices?(): MenuItem[];
}

/** A small form that asks for what an action needs. */
export interface Question {
  title: string;
  submit: string;
  fields: { label: string; value?: string; kind?: "lines" | "count"; max?: number }[];
  /** What it is about, if it can be asked about different things. */
  subject?: Subject;
  /** What a comment that is typed here changes in the document. */
  change?: CommentChange;
}

/** Takes what somebody has typed as a comment into a document. */
export type CommentChange = (state: PackageState, editing: Editing, text: string) => PackageState;

/** A comment, or a function that tells where a passage is now. */
export type Subject = string | (() => readonly Anchor[]);

/** What actions can do to the editor besides changing its document. */
export interface Controls {
  /** Returns the answers in the order of the fields; nothing when the person cancels. */
  ask(question: Question): Promise<string[] | undefined>;
  openPalette(): void;
  openFind(): void;
  /** Returns the content of a file; nothing when the person cancels. */
  choosePicture(): Promise<{ name: string; bytes: Uint8Array } | undefined>;
  /** Makes a file for which the host asks a name, so what is typed from now on isn't for the text. */
  makeFile<Result>(work: () => Promise<Result>): Promise<Result>;
  readonly zoom: {
    readonly factor: number;
    readonly fits: boolean;
    set(factor: number | "fit"): void;
  };
  showsMarks: boolean;
}

/** What an action works on. */
export interface ActionContext {
  readonly session: Session;
  readonly controls: Controls;
}

/** Something that the person can do from the toolbar, a menu, the palette or a key chord. */
export interface Action {
  readonly label: string;
  /** A label for what it does at this selection, where the usual one doesn't say that. */
  labelAt?(context: ActionContext): string | undefined;
  readonly shortcuts?: readonly string[];
  /** Whether it changes the document. An "untrackable" one is not offered in review mode. */
  readonly edits?: true | "untrackable";
  /** Whether it applies at the selection. */
  isAvailable?(context: ActionContext): unknown;
  /** Whether the setting that the action toggles is on. */
  isActive?(context: ActionContext): boolean;
  /** The current choice, for a control that displays it. */
  current?(context: ActionContext): string;
  run?(context: ActionContext): unknown;
  choices?(context: ActionContext): MenuItem[];
}

/** An action that runs a command. */
export function commandAction(label: string, command: Command, more?: Partial<Action>): Action {
  return { label, edits: true, run: ({ session }) => session.run(command), ...more };
}
