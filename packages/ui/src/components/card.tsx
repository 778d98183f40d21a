import { joinClassNames } from "@kyr/core/styles/join-class-names.ts";
import type { ComponentProps } from "react";

/** A bordered container on the card colour. */
export function Card({ className, ...props }: ComponentProps<"div">) {
  return (
    <div
      className={joinClassNames("rounded-sm border bg-card text-card-foreground", className)}
      {...props}
    />
  );
}

/** The top of a card, for its title and description. */
export function CardHeader({ className, ...props }: ComponentProps<"div">) {
  return <div className={joinClassNames("flex flex-col gap-1.5 p-4", className)} {...props} />;
}

/** The heading of a card. */
export function CardTitle({ className, ...props }: ComponentProps<"h3">) {
  return (
    <h3 className={joinClassNames("font-semibold text-sm leading-tight", className)} {...props} />
  );
}

/** Muted text under a card's title. */
export function CardDescription({ className, ...props }: ComponentProps<"p">) {
  return <p className={joinClassNames("text-muted-foreground text-sm", className)} {...props} />;
}

/** The body of a card, below its header. */
export function CardContent({ className, ...props }: ComponentProps<"div">) {
  return <div className={joinClassNames("p-4 pt-0", className)} {...props} />;
}

/** The row of actions at the bottom of a card. */
export function CardFooter({ className, ...props }: ComponentProps<"div">) {
  return (
    <div className={joinClassNames("flex items-center gap-2 p-4 pt-0", className)} {...props} />
  );
}
