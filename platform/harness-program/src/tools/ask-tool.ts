/*
 * Gives the model a tool that puts a question to the person and waits for the answer. Its size is
 * checked before anything is asked, and the answer comes back as a sentence. An answer without a
 * value is a normal result rather than an error, so the model can go on.
 */
import type { Questions } from "../app/questions.ts";
import { ASK_TOOL } from "../model/tool-names.ts";
import { arr, obj, opt, str } from "./parameters.ts";
import { defineTool, type Tool } from "./tool.ts";

/** Far more than anybody reads. A model that repeats itself would fill the chat with buttons. */
const MAX_OPTIONS = 100;
/** Of the question and all its options, in characters. */
const MAX_LENGTH = 10_000;

export function askTool(questions: Questions): Tool {
  return defineTool({
    name: ASK_TOOL,
    description:
      "Asks the person a question and waits for the answer. Use it when you can't go on without a decision that is theirs, not to be polite.",
    parameters: obj({
      question: str({ minLength: 1 }),
      options: opt(arr(str({ minLength: 1 }), { description: "Answers to choose from." })),
    }),
    async run({ question, options = [] }, { id, signal }) {
      if (options.length > MAX_OPTIONS || [question, ...options].join("").length > MAX_LENGTH) {
        throw new Error("This is too long for a question. Ask a shorter one, with fewer options.");
      }
      // An empty list of options counts as none, so the person gets a text input instead of a
      // choice with nothing to choose from.
      const choice = options.length > 0;
      const answer = await questions.ask(
        {
          method: choice ? "select" : "input",
          title: question,
          toolCallId: id,
          ...(choice && { options }),
        },
        signal,
      );
      return "value" in answer
        ? `The person answered: ${answer.value}`
        : "The person gave no answer.";
    },
  });
}
