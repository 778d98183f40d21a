import type { ComponentType, SVGProps } from "react";

/** An icon of the icon sets, or anything else that can be drawn at a given size in px. */
export type ButtonIcon = ComponentType<
  { readonly size: number } & Pick<SVGProps<SVGSVGElement>, "className" | "role">
>;
