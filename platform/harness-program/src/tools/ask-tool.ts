import type { Questions } from "../app/questions.ts";
import { ASK_TOOL } from "../model/tool-names.ts";
import { arr, obj, opt, str } from "./parameters.ts";
import { defineTool, type Tool } from "./tool.ts";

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
