/** The tool that asks the person something. What it gives is a decision of theirs. */
export const ASK_TOOL = "ask";
/** The tool that reads documents. What it gives is what the agent knows of them. */
export const READ_TOOL = "read";
