import type { ComponentProps } from "react";

interface IconButtonProps
  extends Pick<
    ComponentProps<"button">,
    "disabled" | "onClick" | "children" | "ref" | "aria-describedby"
  > {
  /** The button's accessible name and its tooltip. */
  readonly label: string;
}

/** A small, quiet button around an icon. It is light enough for every row of a long list. */
export function IconButton({ label, ...props }: IconButtonProps) {
  return (
    <button
      {...props}
      type="button"
      aria-label={label}
      title={label}
      className="grid size-6 shrink-0 cursor-pointer place-items-center rounded-md text-muted-foreground outline-ring -outline-offset-2 transition-colors hover:bg-foreground/6 hover:text-foreground focus-visible:outline-2 disabled:pointer-events-none disabled:opacity-40"
    />
  );
}
