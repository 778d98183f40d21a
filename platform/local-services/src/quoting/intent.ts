import { keywordsOf } from "../text/words.ts";
import { EXTENSION } from "./documents.ts";

/** What the person asks for, judged by the first words of the prompt. */
export type Intent =
  | "greeting"
  | "thanks"
  | "help"
  | "connect"
  | "edit"
  | "compare"
  | "documents"
  | "overview"
  | "more"
  | "question";

const POLITE =
  /^(?:(?:please|now|then|and|also|ok(?:ay)?|so|hi|hello|hey|can you|could you|would you|will you|i(?: woul|')d like you to|i want you to|i need you to|help me(?: to)?|let's|go ahead and)[\s,]+)*/i;

const EDITS =
  /^(?:write|draft|compose|rewrite|rephrase|reword|edit|change|replace|add|append|delete|remove|insert|fix|correct|translate|create|generate|make|convert|rename|format|fill|sign|redact|merge|split|update|shorten|expand|proofread|save|move|copy|annotate|comment|underline|accept|reject)\b(?! of\b|-)/i;

/** "What is the difference between the two?", but not "What is the difference in rent?", which a text may say. */
const COMPARES =
  /^(?:compare|contrast)\b|^(?:(?:what|which|where|how|show|list|find|tell|explain|are|is)\b.{0,80} )?(?:differences? between|differences[\s?.!]*$|(?:differ|different)(?: from\b|[\s?.!]*$))/i;

/** In order: the first that fits decides. The texts have no polite opening any more. */
const PATTERNS: readonly (readonly [Intent, RegExp])[] = [
  [
    "connect",
    /\b(?:connect|use|add|choose|need|want|get) (?:a|an|another|my)(?: \w+){0,2} model\b/i,
  ],
  [
    "help",
    /^(?:help|who are you|what are you|what can you do|how do(?:es)? (?:you|this|it) work|how can you help(?: me)?|how can i use (?:you|this)|are you (?:an? )?(?:ai|bot|real|human)\b.*)[\s?.!]*$/i,
  ],
  [
    "more",
    /^(?:(?:show me |give me |any(?:thing)? |something |what |is there |are there )*(?:more|else|others?)(?: passages| quotes| places)?|go on|continue|next|keep going)[\s?.!]*$/i,
  ],
  [
    "documents",
    /^(?:which|what|list|show)(?: (?:me|all|of|the|my|other|kinds?))* (?:documents?|files?|papers?)(?: (?:do|can) (?:i|you|we) (?:have|see|read|find|access)| are| there| here| (?:in|of) (?:this|the|my) (?:folder|workspace|task))*[\s?.!]*$/i,
  ],
  [
    "overview",
    /\b(?:summar(?:y|ies|i[sz]e)|overview|tl;?dr|main points|key (?:points|facts)|outline|gist)\b|\bwhat(?:'s| is| are) (?:this|these|it|\S+\.\w{2,4}|(?:this|the|these|my)(?: \w+)? (?:documents?|files?|pdfs?|contract|agreement|report|letter|paper|notes?)) about\b/i,
  ],
  ["overview", new RegExp(String.raw`^what does .{1,200}${EXTENSION} say[\s?.!]*$`, "i")],
  ["edit", EDITS],
  ["compare", COMPARES],
];

const GREETING =
  /^(?:hi|hello|hey|hiya|good (?:morning|afternoon|evening|day)|greetings|hallo|guten (?:tag|morgen|abend)|moin|servus|bonjour|hola)\b/i;
const THANKS =
  /^(?:thanks?|thank you|thx|cheers|great|perfect|nice|good|cool|ok(?:ay)?|danke|merci|bye|goodbye)\b/i;

/** In characters. What comes later, such as a pasted text, says little about what is wanted. */
export const LONGEST_OPENING = 500;

export function intentOf(message: string): Intent {
  const text = message.slice(0, LONGEST_OPENING);
  const wish = text.replace(POLITE, "");
  const found = PATTERNS.find(([, pattern]) => pattern.test(wish));
  // "Change fee?" asks for a fee; "Can you change the fee?" for a change.
  const isTitle = found?.[0] === "edit" && wish === text && /^[^.!\n]{1,40}\?\s*$/.test(text);
  if (found && !isTitle) return found[0];
  if (isOnly(GREETING, text)) return "greeting";
  return isOnly(THANKS, text) ? "thanks" : "question";
}

/** Whether hardly anything, such as a name, follows the opening words. */
function isOnly(opening: RegExp, text: string): boolean {
  const rest = text.replace(opening, "");
  return rest.length < text.length && !rest.includes("?") && keywordsOf(rest).length <= 1;
}

const OPENING_ON = /^(?:and|but|what about|how about|or|then|also|why|where exactly|since when)\b/i;
const POINTING_BACK =
  /\b(?:it|its|they|them|their|he|she|his|her)\b|\b(?:that|this|these|those)\b(?=\s*(?:$|[?.!,]| (?:is|are|was|were|means?|appl(?:y|ies))\b))/i;

/** Whether a question only makes sense after the one before it: "And when does it end?" */
export function isFollowUp(text: string): boolean {
  return OPENING_ON.test(text) || POINTING_BACK.test(text);
}
