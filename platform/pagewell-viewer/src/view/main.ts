/** The module that runs in the viewer's frame. */
import type { ViewWindow } from "../contract.ts";
import { openView } from "./view.ts";

Object.assign(window, { openView } satisfies ViewWindow);
