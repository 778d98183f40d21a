/** A hundred quotes, lists or emphases that open at once. */
const DEEP_NESTING = /^(?:[ \t]*(?:>|[-+*][ \t]|\d+[.)][ \t])){100}|[*_]{200}[^*_\s]/m;

/** Whether the Markdown is nested so deeply that parsing it would hold up the page for minutes. */
export function isDeeplyNested(text: string): boolean {
  return DEEP_NESTING.test(text);
}
