import { startProgram } from "../program.ts";
import { scriptedModels } from "./scripted-model.ts";

/** The whole program with a model that does what its prompts say (see `scripted-model.ts`). */
await startProgram({ models: scriptedModels() });
