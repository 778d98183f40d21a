/** The classic script that pages load. pdf.js comes only with the first `load`. */
import { createSdk } from "./sdk.ts";

/** The folder beside this script with all other files. The build names it by their hash. */
declare const ASSET_FOLDER: string;

const script = document.currentScript as HTMLScriptElement;

Object.assign(globalThis, {
  VeltraneViewer: createSdk(new URL(`${ASSET_FOLDER}/`, script.src).href),
});
