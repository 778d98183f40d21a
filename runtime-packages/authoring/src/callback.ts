// A callback that changes a document crosses into the open editor as source text, with a JSON argument.
// It is run the same way locally, so that it fails alike in both places.
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { Draft } from "@kyr/docx-model/draft.ts";

/** Changes a draft. It sees only its two parameters, and returns plain data. */
export type EditCallback<Arg = null, Result = unknown> = (
  draft: Draft,
  arg: Arg,
) => Result | Promise<Result>;

/** Names the operation in messages. */
export type Verb = "edit" | "propose";

/** The source text of a callback. Throws when it can't be made into a function again. */
export function callbackSource(fn: EditCallback<never>, verb: Verb): string {
  const source = Function.prototype.toString.call(fn);
  if (source.includes("[native code]")) {
    throw new Error(
      `${verb}(): the callback is a bound or native function, which has no source to send. Pass an arrow function.`,
    );
  }
  try {
    rebuild(source);
  } catch (cause) {
    throw new Error(
      `${verb}(): the callback's source is not a function expression — pass an arrow function, not a method.`,
      { cause },
    );
  }
  return source;
}

/** Compiles a function's source text in a scope that holds only the globals. */
export function rebuild<Arg, Result>(source: string): EditCallback<Arg, Result> {
  return new Function(`return (${source});`)();
}

/** Throws when JSON would not carry the value unchanged. `at` names its place in the argument. */
export function assertJson(value: unknown, verb: Verb, at = "arg"): void {
  if (value === null || typeof value === "string" || typeof value === "boolean") return;
  if (typeof value !== "object") {
    if (Number.isFinite(value)) return;
    const kind = typeof value === "number" ? value : typeof value;
    throw new Error(`${verb}(): ${at} is ${kind}, which JSON cannot carry.`);
  }
  if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) assertJson(item, verb, `${at}[${index}]`);
  } else if ([Object.prototype, null].includes(Object.getPrototypeOf(value))) {
    for (const [key, member] of Object.entries(value)) assertJson(member, verb, `${at}.${key}`);
  } else {
    throw new Error(
      `${verb}(): ${at} is a ${value.constructor?.name}, which does not survive the crossing into the open editor. Pass plain JSON — a RegExp as { source, flags }, a date as a string.`,
    );
  }
}

/** Rewords the failure of a callback that used a variable from outside itself. */
export function scopeError(error: unknown, verb: Verb): Error | undefined {
  const name = /^(?:ReferenceError: )?([\w$]+) is not defined$/.exec(describeError(error))?.[1];
  if (!name) return undefined;
  return new Error(
    `${verb}(): the callback used \`${name}\`, which it can only see by closing over it. A callback runs where the document lives — in the open editor when somebody has it open — and sees only (draft, arg). Define helpers inside the callback and pass values in as arg (JSON).`,
    { cause: error },
  );
}

/** Rewords the failure of a callback whose result could not be copied. */
export function cloneError(error: unknown, verb: Verb): Error | undefined {
  if (!/(?:cannot|can not|could not) be cloned/i.test(describeError(error))) return undefined;
  return new Error(
    `${verb}(): the callback returned something that is not plain data — an engine object, or a function — so nothing was changed. Return JSON: a count, a string, or an object of them.`,
    { cause: error },
  );
}
