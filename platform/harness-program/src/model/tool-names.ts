/** The tool that asks the person something. What it gives is a decision of theirs. */
export const ASK_TOOL = "ask";
