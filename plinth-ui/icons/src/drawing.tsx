import type { SVGProps } from "react";

export interface IconProps extends SVGProps<SVGSVGElement> {
  /** Width and height, in px or as a CSS length; by default that of the text around the icon. */
  readonly size?: number | string;
  /** The accessible name, for an icon that has no text beside it. */
  readonly title?: string;
  /** The id of that title, by which the drawing is labelled. */
  readonly titleId?: string;
}

interface DrawingProps extends IconProps {
  /** The side in px of the square that the path is drawn on. */
  readonly grid: number;
  readonly path: string;
}

/** One filled shape in the colour of the text around it. Without a name it is mere decoration. */
export function Drawing({ grid, path, size = "1em", title, titleId, ...attributes }: DrawingProps) {
  const hasName = title || titleId || attributes["aria-label"] || attributes["aria-labelledby"];
  return (
    // biome-ignore lint/a11y/noSvgWithoutTitle: beside its text an icon needs no name of its own
    <svg
      xmlns="http://www.w3.org/2000/svg"
      width={size}
      height={size}
      fill="currentColor"
      viewBox={`0 0 ${grid} ${grid}`}
      aria-labelledby={titleId}
      aria-hidden={hasName ? undefined : true}
      {...attributes}
    >
      {title ? <title id={titleId}>{title}</title> : null}
      <path fillRule="evenodd" clipRule="evenodd" d={path} />
    </svg>
  );
}
