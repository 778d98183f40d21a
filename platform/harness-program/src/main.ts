/*
 * Adopts the system proxy first, then starts the program with models from the environment and an
 * MCP URL check.
 */
import { assertRemoteMcpUrlAllowed } from "@kyr/harness/mcp/url-guard.ts";
import { adoptSystemProxy } from "@kyr/node-kit/system-proxy.ts";
import { connectedModels } from "./model/connected-models.ts";
import { startProgram } from "./program.ts";

adoptSystemProxy();
await startProgram({
  models: connectedModels(process.env),
  validateMcpUrl: assertRemoteMcpUrlAllowed,
});
