import { assertRemoteMcpUrlAllowed } from "@kyr/harness/mcp/url-guard.ts";
import { connectedModels } from "./model/connected-models.ts";
import { startProgram } from "./program.ts";

await startProgram({
  models: connectedModels(process.env),
  validateMcpUrl: assertRemoteMcpUrlAllowed,
});
