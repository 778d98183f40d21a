/** What each sharing switch shares. */
export const PRIVACY_DATA = {
  shareChats:
    "Your messages, Tessary's replies, the actions it took, and the document text, file contents, and command output it read.",
  sendErrorReports:
    "Technical details about errors and crashes, such as which part of the app failed.",
};

/** The points of the privacy notice. */
export const PRIVACY_USE = [
  "While sharing is on, Veltrane uses your chats and error reports to find and fix problems and to improve Tessary.",
  "A shared chat includes the commands and tools Tessary runs and their results, document text, file contents, and file and folder names.",
  "Error reports describe the type of error and where it happened. They don't include your documents, though a fragment of content can occasionally appear.",
  "Turning sharing off stops new data from being sent. It doesn't delete anything already sent.",
  "These settings don't change how Tessary answers you. Your instructions and the content it reads still go to the AI model you use, and a document still goes to Veltrane when a tool processes it there.",
];
