/** The schemas of the tools' arguments, from the one library of which the tools know. */
export {
  arr,
  bool,
  int,
  num,
  obj,
  oneOf,
  opt,
  type Schema,
  type Static,
  str,
  union,
  unknown,
  unsafe,
} from "@earendil-works/pi-schema";
