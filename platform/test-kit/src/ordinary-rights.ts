import { execFile } from "node:child_process";
import { promisify } from "node:util";

const WITHOUT_PRIVILEGES =
  process.getuid?.() === 0 ? ["setpriv", "--inh-caps=-all", "--bounding-set=-all"] : [];

/**
 * Runs a script, an ES module's text, in a process that permissions apply to, also when the tests run
 * as the superuser. Resolves to its output.
 */
export async function runWithOrdinaryRights(script: string, ...args: string[]): Promise<string> {
  const node = [process.execPath, "--input-type=module", "-e", script, ...args];
  const [command, ...rest] = [...WITHOUT_PRIVILEGES, ...node];
  return (await promisify(execFile)(command!, rest, { cwd: import.meta.dirname })).stdout;
}
