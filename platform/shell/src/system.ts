import type { ShellImage } from "./image.ts";

/** Operations that other programs of the system carry out. */
export interface SystemPrograms {
  /** Opens an address in the system's default program for it. */
  openExternal(url: string): Promise<void>;
  /** Opens a file in its default application. Resolves to "", or to the reason of a failure. */
  openPath(path: string): Promise<string>;
  /**
   * A thumbnail of a file, drawn by the system and scaled so that its longer side has this many
   * pixels. Rejects where the system can draw none.
   */
  thumbnail(path: string, longerSide: number): Promise<ShellImage>;
}
