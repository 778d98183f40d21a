/** Markup that is safe to send: every text in it has been escaped. */
export class Html {
  readonly markup: string;

  constructor(markup: string) {
    this.markup = markup;
  }
}

type Value = Html | string | number | false | undefined | readonly Value[];

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

/** Markup from a template. What is inserted is escaped unless it is markup itself. */
export function html(texts: TemplateStringsArray, ...values: Value[]): Html {
  return new Html(String.raw({ raw: texts }, ...values.map(markupOf)));
}

function markupOf(value: Value): string {
  if (value === false || value === undefined) return "";
  if (value instanceof Html) return value.markup;
  if (typeof value === "object") return value.map(markupOf).join("");
  return String(value).replace(/[&<>"]/g, (character) => ENTITIES[character] ?? character);
}
