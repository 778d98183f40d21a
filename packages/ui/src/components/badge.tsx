/*
 * Renders a span as a small label whose colours come from a table keyed by variant, with the
 * caller's classes and other span attributes added.
 */
import { joinClassNames } from "@kyr/core/styles/join-class-names.ts";
import type { ComponentProps } from "react";

const VARIANT_CLASSES = {
  default: "bg-brand text-brand-foreground",
  secondary: "bg-muted text-muted-foreground",
  outline: "border border-border text-foreground",
  destructive: "bg-destructive text-destructive-foreground",
};

interface BadgeProps extends ComponentProps<"span"> {
  /**
   * Taken from the table's keys, so an entry added there becomes an allowed value here.
   */
  variant?: keyof typeof VARIANT_CLASSES;
}

/** A short inline label with rounded ends. */
export function Badge({ variant = "default", className, ...props }: BadgeProps) {
  return (
    <span
      className={joinClassNames(
        "inline-flex min-h-6 items-center rounded-full px-2.5 font-medium text-xs",
        VARIANT_CLASSES[variant],
        className,
      )}
      {...props}
    />
  );
}
