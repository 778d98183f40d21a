import { expect, test } from "vitest";
import { type XfaNode, xfaBlocks } from "./xfa-blocks.ts";

type Parts = [XfaNode["attributes"], ...(XfaNode | string)[]];

const box = (...[attributes, ...children]: Parts): XfaNode => ({
  name: "div",
  attributes,
  children: children.map((child) =>
    typeof child === "string" ? { name: "span", value: child } : child,
  ),
});
const input = (attributes: XfaNode["attributes"]): XfaNode => ({ name: "input", attributes });
const row = (height: string, ...children: XfaNode[]) =>
  box({ class: ["xfaRow"], style: { height } }, ...children);
const field = (width: string, ...children: (XfaNode | string)[]) =>
  box({ class: ["xfaField"], style: { width } }, ...children);

test("the fields of a form that is made of XML lie where its layout puts them", () => {
  const paid = input({ type: "checkbox", checked: true });
  const city: XfaNode = {
    name: "select",
    children: [
      { name: "option", value: "Graz" },
      { name: "option", value: "Linz", attributes: { selected: true } },
    ],
  };
  const table = box(
    { class: ["xfaTable"], style: { left: "20px", top: "100px", width: "300px" } },
    row("15px", field("100px", "Name", input({ value: "Anna Berg" })), field("50px", paid, "Paid")),
    row("25px", field("100px", "Town", city), field("50px", input({ value: "" }))),
  );
  const title = box({ class: ["xfaDraw"], style: { left: "5px", height: "9px" } }, "Per", "mit");
  const page = box({ style: { left: "10px", top: "10px", width: "500px" } }, title, table);
  expect(xfaBlocks(page)).toEqual([
    { text: "Permit", bounds: { x: 15, y: 10, width: 500, height: 9 } },
    { text: "Name [Anna Berg]", bounds: { x: 30, y: 110, width: 100, height: 15 } },
    { text: "[x] Paid", bounds: { x: 130, y: 110, width: 50, height: 15 } },
    { text: "Town [Linz]", bounds: { x: 30, y: 125, width: 100, height: 25 } },
  ]);
});
