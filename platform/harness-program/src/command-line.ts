/*
 * Turns the program's arguments into one Command, or throws an error whose message holds the usage
 * text. The first word chooses the branch, and "sessions" has a second choice by its action.
 * Commands with named options pass them through readOptions, which knows the names but not which
 * command needs them; each branch then checks that its own required values are there.
 */
import {
  type ExternalSessionSource,
  ExternalSessionSourceSchema,
} from "@kyr/desktop-protocol/records.ts";
import type { ImportRequest } from "./external/external-sessions.ts";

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
  | { kind: "external-list"; source: ExternalSessionSource }
  | ({ kind: "external-import" } & ImportRequest)
  | { kind: "install-runtime"; force: boolean };

/**
 * Each of these takes a value. Flags such as "--create" must stay out, or they would swallow the
 * argument after them.
 */
const OPTIONS = [
  "--mode",
  "--job-id",
  "--workdir",
  "--title",
  "--model",
  "--provider",
  "--thinking-level",
  "--source",
  "--projection",
] as const;
type Option = (typeof OPTIONS)[number];

const USAGE = `usage:
  run --mode worker --job-id <id> --workdir <folder> [--create --title <title>]
      [--model <id>] [--provider <id>] [--thinking-level <level>]
  sessions list | note <path> [tag] | delete <path>
  sessions external-list --source <claude-code | codex>
  sessions external-import <file> --source <claude-code | codex> --workdir <folder>
      --projection <narrated | verbatim> [--allow-duplicate]
  install-runtime [--force]`;

export function parseCommandLine([command, ...args]: readonly string[]): Command {
  if (command === "sessions") return parseSessionsCommand(args);
  if (command === "install-runtime") return { kind: command, force: args.includes("--force") };
  if (command !== "run") throw new Error(USAGE);
  const { values, hasFlag: create } = readOptions(args, "--create");
  const jobId = values.get("--job-id");
  const workdir = values.get("--workdir");
  if (values.get("--mode") !== "worker" || !jobId || !workdir) throw new Error(USAGE);
  // The title is present exactly when "--create" is: without a "--title" it is "", and a "--title"
  // without "--create" is dropped.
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

function parseSessionsCommand([action = "", ...args]: readonly string[]): Command {
  if (action === "external-list") return { kind: action, source: sourceOf(readOptions(args)) };
  // Other actions are passed on unchecked with their raw arguments; a bare "sessions" gives the
  // action "".
  if (action !== "external-import") return { kind: "sessions", action, args };
  // The file is taken by position, so it has to stand before the options.
  const [file, ...rest] = args;
  const options = readOptions(rest, "--allow-duplicate");
  const workdir = options.values.get("--workdir");
  const projection = options.values.get("--projection");
  const isProjection = projection === "narrated" || projection === "verbatim";
  if (!file || !workdir || !isProjection) throw new Error(USAGE);
  const source = sourceOf(options);
  return { kind: action, source, file, workdir, projection, allowDuplicate: options.hasFlag };
}

function sourceOf({ values }: ReturnType<typeof readOptions>): ExternalSessionSource {
  // A missing "--source" fails the schema just as an unknown one does, so both end in the usage
  // error.
  const { data } = ExternalSessionSourceSchema.safeParse(values.get("--source"));
  if (!data) throw new Error(USAGE);
  return data;
}

/**
 * Parses options. The argument after an option's name is always its value, because a title may
 * begin with "--".
 */
function readOptions(args: readonly string[], flag?: string) {
  const values = new Map<Option, string>();
  let hasFlag = false;
  for (let index = 0; index < args.length; index++) {
    const name = args[index]!;
    if (name === flag) {
      hasFlag = true;
      continue;
    }
    // Moving the index here keeps a value from being read as a name: in "--title --create
    // --create" the title is "--create" and the second one sets the flag.
    const value = args[++index];
    // An option at the very end has no value and fails here, but an empty string passes and is
    // left to the caller.
    if (!isOption(name) || value === undefined) throw new Error(`${name}?\n${USAGE}`);
    // When an option is repeated, its last value wins.
    values.set(name, value);
  }
  return { values, hasFlag };
}

function isOption(name: string): name is Option {
  return (OPTIONS as readonly string[]).includes(name);
}

function optional<Name extends string>(name: Name, value: string | undefined) {
  // Leaves the key out altogether instead of setting it to undefined.
  return (value === undefined ? {} : { [name]: value }) as { [name in Name]?: string };
}
