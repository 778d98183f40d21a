import type { ShellImage } from "./image.ts";

/** What the shell has other programs of the system do. */
export interface SystemPrograms {
  /** Hands an address to the program that the system has for it, such as the browser. */
  openExternal(url: string): Promise<void>;
  /** Opens a file in its default application. Gives "", or a text that says why it failed. */
  openPath(path: string): Promise<string>;
  /**
   * A thumbnail of a file, drawn by the system and scaled so that its longer side has this many
   * pixels. Rejects where the system can draw none.
   */
  thumbnail(path: string, longerSide: number): Promise<ShellImage>;
}
