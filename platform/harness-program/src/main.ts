import { connectedModels } from "./connected-models.ts";
import { startProgram } from "./program.ts";

await startProgram({ models: connectedModels(process.env) });
