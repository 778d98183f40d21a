import { joinClassNames } from "@kyr/core/styles/join-class-names.ts";
import type { ComponentProps } from "react";

/** A block that scrolls in both directions and is the positioning context of its content. */
export function ScrollArea({ className, ...props }: ComponentProps<"div">) {
  return <div className={joinClassNames("relative overflow-auto", className)} {...props} />;
}
