/**
 * Hooks that let a test driver act in place of the person. They exist only if the shell is created
 * with them.
 *
 * Dialogs, menus and pickers are part of the window's top document, so a driver that is connected to
 * the browser can also click them like a person does.
 */
export interface Automation {
  /** A port of 127.0.0.1 at which the browser answers the DevTools protocol; 0 chooses one. */
  devToolsPort?: number;
  /** Answers a dialog instead of showing it. Returning undefined shows the dialog. */
  answerDialog?: (question: DialogQuestion) => DialogAnswer | undefined;
  /** Called with each address or file that would be opened in another program. */
  onOpen?: (target: OpenedTarget) => void;
}

export interface DialogQuestion {
  kind: "message" | "folder" | "file" | "save" | "error";
  /** The message of a box, the title of a picker. */
  text: string;
  /** The labels of a box's buttons; empty for a picker. */
  buttons: string[];
}

/** The label of the chosen button, the chosen path, or a dismissal. */
export type DialogAnswer = { button: string } | { path: string } | "dismiss";

export type OpenedTarget = { url: string } | { path: string };
