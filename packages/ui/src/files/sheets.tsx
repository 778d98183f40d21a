import type { ReactNode } from "react";

/** How a sheet stands out: selected, about to be selected, newly arrived, or not at all. */
export type SheetLook = "selected" | "hit" | "new" | "plain";

const LOOK_CLASSES: Record<SheetLook, string> = {
  selected: "border-primary ring-2 ring-primary",
  hit: "outline-2 outline-primary outline-dashed outline-offset-2",
  new: "border-success",
  plain: "",
};

const SHEET =
  "flex aspect-3/4 items-center justify-center overflow-hidden rounded-sm border bg-card shadow-sm";

/** Back, middle and top. The lower two spread a little further under the pointer. */
const FAN = [
  "-translate-x-[7%] -rotate-6 motion-safe:group-hover/card:-translate-x-[11%]",
  "translate-x-[7%] rotate-5 motion-safe:group-hover/card:translate-x-[11%]",
  "",
];

interface SheetProps {
  image?: string;
  /** Stands on the sheet while there is no image. */
  label: string;
  look?: SheetLook;
  /** Lies over the sheet. */
  children?: ReactNode;
}

/** A portrait sheet of paper as wide as its parent, with a thumbnail scaled to fit. */
export function Sheet({ image, label, look = "plain", children }: SheetProps) {
  return (
    <span
      data-look={look}
      className={`${SHEET} relative w-full transition-shadow group-hover/card:shadow-md ${LOOK_CLASSES[look]}`}
    >
      {image ? (
        <Thumbnail image={image} className="object-contain" />
      ) : (
        <span className="truncate px-2 font-semibold text-muted-foreground text-xs tracking-wider">
          {label}
        </span>
      )}
      {children}
    </span>
  );
}

interface SheetFanProps {
  /** Repeated over the three sheets when there are fewer. */
  images: readonly string[];
  look?: SheetLook;
  /** Turns the back sheet a degree further. */
  loose?: boolean;
}

/** Three sheets fanned out, as a folder is drawn. */
export function SheetFan({ images, look = "plain", loose }: SheetFanProps) {
  return (
    <span aria-hidden className="relative block aspect-3/4 w-full">
      {FAN.map((pose, index) => {
        const image = images[index % images.length];
        const ownLook = look === "hit" && index < FAN.length - 1 ? "plain" : look;
        return (
          <span
            key={pose}
            data-look={ownLook}
            style={loose && index === 0 ? { rotate: "-7deg" } : undefined}
            className={`${SHEET} absolute inset-x-[8%] top-[8%] transition-transform ${pose} ${LOOK_CLASSES[ownLook]}`}
          >
            {image ? (
              <Thumbnail image={image} className="object-cover object-top" />
            ) : (
              <BlankPage />
            )}
          </span>
        );
      })}
    </span>
  );
}

function Thumbnail({ image, className }: { image: string; className: string }) {
  // Dragging the image would cancel a marquee, and look like a dropped file.
  return (
    <img
      src={image}
      alt=""
      draggable={false}
      className={`motion-fade-enter absolute inset-0 size-full bg-white ${className}`}
    />
  );
}

function BlankPage() {
  return (
    <span className="absolute inset-x-[18%] top-[20%] flex flex-col gap-1.5 *:h-0.75 *:rounded-full *:bg-muted">
      <span className="w-1/2" />
      <span />
      <span />
      <span className="w-3/4" />
    </span>
  );
}
