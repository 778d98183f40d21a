/** What the app asks for when it starts the program. */
export type Command =
  | {
      kind: "run";
      jobId: string;
      workdir: string;
      /** The title of a new job; a saved one has it already. */
      title?: string;
      model?: string;
      provider?: string;
      thinkingLevel?: string;
    }
  | { kind: "sessions"; action: string; args: string[] }
  | { kind: "install-runtime"; force: boolean };

const OPTIONS = [
  "--mode",
  "--job-id",
  "--workdir",
  "--title",
  "--model",
  "--provider",
  "--thinking-level",
] as const;
type Option = (typeof OPTIONS)[number];

const USAGE = `usage:
  run --mode worker --job-id <id> --workdir <folder> [--create --title <title>]
      [--model <id>] [--provider <id>] [--thinking-level <level>]
  sessions list | note <path> [tag] | delete <path>
  install-runtime [--force]`;

export function parseCommandLine([command, ...args]: readonly string[]): Command {
  if (command === "sessions")
    return { kind: "sessions", action: args[0] ?? "", args: args.slice(1) };
  if (command === "install-runtime") return { kind: command, force: args.includes("--force") };
  if (command !== "run") throw new Error(USAGE);
  const { values, create } = readOptions(args);
  const jobId = values.get("--job-id");
  const workdir = values.get("--workdir");
  if (values.get("--mode") !== "worker" || !jobId || !workdir) throw new Error(USAGE);
  const title = create ? (values.get("--title") ?? "") : undefined;
  return {
    kind: "run",
    jobId,
    workdir,
    ...(title !== undefined && { title }),
    ...optional("model", values.get("--model")),
    ...optional("provider", values.get("--provider")),
    ...optional("thinkingLevel", values.get("--thinking-level")),
  };
}

/** What follows the name of an option is its value, whatever it looks like: a title may begin with "--". */
function readOptions(args: readonly string[]) {
  const values = new Map<Option, string>();
  let create = false;
  for (let index = 0; index < args.length; index++) {
    const name = args[index]!;
    if (name === "--create") {
      create = true;
      continue;
    }
    const value = args[++index];
    if (!isOption(name) || value === undefined) throw new Error(`${name}?\n${USAGE}`);
    values.set(name, value);
  }
  return { values, create };
}

function isOption(name: string): name is Option {
  return (OPTIONS as readonly string[]).includes(name);
}

function optional<Name extends string>(name: Name, value: string | undefined) {
  return (value === undefined ? {} : { [name]: value }) as { [name in Name]?: string };
}
