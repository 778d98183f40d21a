import { assertRemoteMcpUrlAllowed } from "@kyr/harness/mcp/url-guard.ts";
import { connectedModels } from "./connected-models.ts";
import { startProgram } from "./program.ts";

await startProgram({
  models: connectedModels(process.env),
  validateMcpUrl: assertRemoteMcpUrlAllowed,
});
