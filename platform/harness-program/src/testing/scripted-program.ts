import { startProgram } from "../program.ts";
import { scriptedModels } from "./scripted-model.ts";

/**
 * The whole program with a model that does what its prompts say (see `scripted-model.ts`). MCP servers
 * may have any address, since tests serve them on this machine.
 */
await startProgram({ models: scriptedModels(), validateMcpUrl: async (url) => new URL(url) });
