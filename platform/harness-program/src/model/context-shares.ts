import type { Api, Model } from "@earendil-works/pi-ai";

/** What each part of a request may take of the context that the instructions and the app's tools leave. */
export const SHARES = {
  /** What one step gave: the results of all its calls, or one message of the person. */
  step: 0.3,
  /** Recent steps that are kept word for word beside a summary. */
  kept: 0.25,
  /** What the model writes down of the part that it sums up. */
  notes: 0.12,
  /** The person's last message, when it was summed up while the agent still works on it. */
  question: 0.1,
  /** What the person asked for and decided in the part that was summed up. */
  decisions: 0.06,
  /** The tools of all MCP servers. */
  serverTools: 0.2,
  /** What is read at once to sum it up. */
  summedUp: 0.7,
  /** What is kept of notes and an older part that the model would not sum up. */
  excerpt: 0.2,
  /** How full the context may get before older steps are summed up. */
  full: 0.85,
  /** How much of it the instructions and the app's tools may take. With more, a model can't work. */
  instructions: 0.75,
  /** How full it may get when the model gives no summary. Beyond that, too little is left for its replies. */
  fullest: 0.92,
};

/** How many characters make a token, on average; fewer in some languages. */
const TOKEN_LENGTH = 3.5;

/** The model library keeps so many tokens free, and shortens replies for that. */
const LIBRARY_MARGIN = 4096;
/** Of a small context, so much is kept free instead. */
const MARGIN = 1 / 8;

/** How much of the model's context requests and replies can take, in tokens. */
export function usableContext({ contextWindow, provider }: Model<Api>): number {
  // Ollama is asked without the library.
  if (provider === "ollama") return contextWindow;
  // Providers refuse a request whose limit for the reply, which depends on this, is no whole number.
  return Math.floor(contextWindow - Math.min(LIBRARY_MARGIN, MARGIN * contextWindow));
}

/** The model as the library has to know it, so that it lets replies take all of the usable context. */
export function modelForLibrary(model: Model<Api>): Model<Api> {
  if (model.provider === "ollama") return model;
  return { ...model, contextWindow: usableContext(model) + LIBRARY_MARGIN };
}

/** How many tokens are left for the conversation. The overhead is what the instructions and tools take. */
export function contextBeside(overhead: number, model: Model<Api>): number {
  return Math.max(usableContext(model) - overhead, 0);
}

/** How much text fits into a share of that, in characters. */
export function textRoom(model: Model<Api>, share: number, overhead = 0): number {
  return Math.floor(share * contextBeside(overhead, model) * TOKEN_LENGTH);
}

/** How much text the model can write at once, within such a share, in characters. */
export function writingRoom(model: Model<Api>, share: number, overhead = 0): number {
  return Math.min(textRoom(model, share, overhead), Math.floor(model.maxTokens * TOKEN_LENGTH));
}

/** Shortens what a person wrote. What they ask often stands after the text that it is about. */
export function withoutMiddle(text: string, room: number, note: string): string {
  if (text.length <= room) return text;
  const half = Math.floor((room - note.length) / 2);
  return text.slice(0, half) + note + text.slice(text.length - half);
}

/** Shortens the longest texts, all to the same length, so that they fit into the room together. */
export function fitting(texts: readonly string[], room: number, note: string): string[] {
  const limit = fittingLength(texts, room);
  return texts.map((text) => shortened(text, limit, note));
}

export function shortened(text: string, limit: number, note: string): string {
  return text.length > limit ? `${text.slice(0, limit)}\n${note}` : text;
}

/** The length that no text may exceed, so that all of them fit into the room together. */
export function fittingLength(texts: readonly string[], room: number): number {
  let left = room;
  const lengths = texts.map((text) => text.length).sort((a, b) => a - b);
  for (const [index, length] of lengths.entries()) {
    const share = left / (lengths.length - index);
    if (length > share) return Math.floor(share);
    left -= length;
  }
  return Number.POSITIVE_INFINITY;
}
