import { child, type XmlElement } from "../xml/tree.ts";
import { switchOf, twipsOf } from "./properties.ts";

/** Property elements of one kind that apply to the same thing, the strongest first. */
export type Layers = readonly XmlElement[];

/** The children of that name, as layers. */
export function layersNamed(
  owners: readonly (XmlElement | undefined)[],
  name: string,
): XmlElement[] {
  return owners.flatMap((owner) => child(owner, name) ?? []);
}

/** The strongest property that has one of these names. */
export function propertyIn(layers: Layers, ...names: string[]): XmlElement | undefined {
  for (const layer of layers) {
    for (const name of names) {
      const property = child(layer, name);
      if (property) return property;
    }
  }
  return undefined;
}

/** The strongest value that a property has for one of these attributes. */
export function attributeIn(
  layers: Layers,
  name: string,
  ...attributes: string[]
): string | undefined {
  for (const layer of layers) {
    const own = child(layer, name)?.attributes;
    const found = own && attributes.find((attribute) => own[attribute] !== undefined);
    if (found) return own[found];
  }
  return undefined;
}

/** The strongest `w:val` of a property. */
export function valueIn(layers: Layers, name: string): string | undefined {
  return attributeIn(layers, name, "w:val");
}

/** Whether an on/off property is on. */
export function isOnIn(layers: Layers, name: string): boolean {
  return switchOf(propertyIn(layers, name)) ?? false;
}

/** As `attributeIn`, for a length in twips. */
export function twipsIn(layers: Layers, name: string, ...attributes: string[]): number | undefined {
  return twipsOf(attributeIn(layers, name, ...attributes));
}
