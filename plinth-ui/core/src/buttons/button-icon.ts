import type { ComponentType, SVGProps } from "react";

/** An icon of the icon sets, or anything else that can be drawn at a given size in px. */
export type ButtonIcon = ComponentType<
  { readonly size: number } & Pick<SVGProps<SVGSVGElement>, "className" | "role">
>;

/** The side in px of the icon in a button of each size. */
export const BUTTON_ICON_SIZES = { xxs: 8, xs: 12, sm: 16, md: 20, lg: 24 } as const;
