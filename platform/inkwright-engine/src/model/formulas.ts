/*
 * Flattens a tree of Office Math elements into text by recursion: `linearFormula` picks a notation
 * by element name and calls itself for each argument it needs. Elements without a notation of
 * their own yield the joined texts of their children. Since the layout is lost, `grouped` adds the
 * parentheses that keep an operand whole, and `keptApart` the spaces around fractions.
 */
import { characterDataOf, child, childrenNamed, elementsOf, type XmlElement } from "../xml/tree.ts";

/** A formula as one line of text, such as "(a+b)/2". */
export function linearFormula(formula: XmlElement): string {
  const part = (name: string) => {
    const argument = child(formula, name);
    return argument ? linearFormula(argument) : "";
  };
  // Settings sit in a child named after the element, such as `m:dPr` in `m:d`. The fallback
  // replaces only a missing value: an empty `m:begChr` stays empty, so that side gets no bracket.
  const setting = (name: string, fallback: string) =>
    child(child(formula, `${formula.name}Pr`), name)?.attributes["m:val"] ?? fallback;
  // An empty argument drops the sign too, so a sum without limits shows no stray "_" or "^".
  const script = (sign: string, name: string) => (part(name) ? sign + grouped(part(name)) : "");
  const all = (name: string) => childrenNamed(formula, name).map(linearFormula);
  switch (formula.name) {
    case "m:t":
      return characterDataOf(formula);
    case "m:f":
      return `${grouped(part("m:num"))}${setting("m:type", "") === "noBar" ? "¦" : "/"}${grouped(part("m:den"))}`;
    case "m:sSub":
    case "m:sSup":
    case "m:sSubSup":
      return part("m:e") + script("_", "m:sub") + script("^", "m:sup");
    case "m:sPre":
      return `${script("_", "m:sub")}${script("^", "m:sup")} ${part("m:e")}`;
    case "m:limLow":
    case "m:limUpp":
      return part("m:e") + script(formula.name === "m:limLow" ? "_" : "^", "m:lim");
    case "m:acc":
      return marked(part("m:e"), setting("m:chr", "\u0302"));
    case "m:bar":
      return marked(part("m:e"), setting("m:pos", "bot") === "top" ? "\u0305" : "\u0332");
    case "m:rad":
      return `${part("m:deg")}√${grouped(part("m:e"))}`;
    case "m:nary":
      return `${setting("m:chr", "∫")}${script("_", "m:sub")}${script("^", "m:sup")} ${part("m:e")}`;
    case "m:d":
      return (
        setting("m:begChr", "(") +
        all("m:e").join(setting("m:sepChr", "|")) +
        setting("m:endChr", ")")
      );
    case "m:func":
      return `${part("m:fName")} ${part("m:e")}`;
    case "m:m":
      return all("m:mr").join("; ");
    case "m:mr":
    case "m:eqArr":
      return all("m:e").join(", ");
    default: {
      const parts = elementsOf(formula);
      const texts = parts.map(linearFormula);
      // Only neighbours of a fraction are spaced, so a number split into "1" and "2" still reads
      // "12".
      const isAtFraction = (index: number) =>
        parts[index]!.name === "m:f" || parts[index - 1]?.name === "m:f";
      return texts
        .map((text, index) => (isAtFraction(index) ? keptApart(texts[index - 1], text) : text))
        .join("");
    }
  }
}

/** A formula's text behind other text. Numbers keep apart: two and a third is "2 1/3", not "21/3". */
export function keptApart(before: string | undefined, text: string): string {
  return /\p{N}$/u.test(before ?? "") && /^[\p{L}\p{N}]/u.test(text) ? ` ${text}` : text;
}

/** Writes a mark, such as the bar of a recurring decimal, above or below each character. */
function marked(text: string, mark: string): string {
  return text.replace(/\S/gu, `$&${mark}`);
}

function grouped(text: string): string {
  // "12" and "(a+b)" stay as they are, while "a+b" and "1.5" gain parentheses. Empty text becomes
  // "()".
  return /^([\p{L}\p{N}]|\d+|\([^()]*\))$/u.test(text) ? text : `(${text})`;
}
