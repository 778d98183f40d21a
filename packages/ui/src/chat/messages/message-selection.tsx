/*
 * Draws the first paths as tiles and folds the rest into a single tile that counts them. A path
 * that ends in a slash gets a drawn stack of sheets. Other paths get a sheet that asks the
 * thumbnail source for a picture and shows the file's extension until one arrives.
 */
import { useEffect, useState } from "react";
import { baseName } from "../../lib/base-name.ts";
import { extensionOf, type ThumbnailSource } from "../../lib/desk-model.ts";

interface MessageSelectionProps {
  /** Workspace paths; that of a folder ends in "/". */
  readonly paths: readonly string[];
  readonly thumbnail?: ThumbnailSource;
}

/** How many paths get a tile of their own. */
const SHOWN = 3;

const SHEET = "aspect-3/4 w-14 rounded-sm border bg-white shadow-xs";
const ITEM = "relative flex w-20 min-w-0 flex-col items-center gap-1";
const TILE_ROW = "grid h-[78px] place-items-center";
const NAME =
  "wrap-anywhere line-clamp-2 text-center text-[11px] text-muted-foreground leading-tight";

/** The documents and folders that a message is about, as a row of small pages. */
export function MessageSelection({ paths, thumbnail }: MessageSelectionProps) {
  if (paths.length === 0) return null;
  // Five paths give three tiles and a "+2" tile, whose title lists the two remaining paths. With
  // three paths or fewer this is empty and the extra tile is left out.
  const rest = paths.slice(SHOWN);
  return (
    <ul
      aria-label="Selected documents"
      data-testid="message-selection"
      className="ml-auto flex max-w-[85%] items-start justify-end gap-1"
    >
      {paths.slice(0, SHOWN).map((path) => {
        const isFolder = path.endsWith("/");
        return (
          <li key={path} title={path} className={ITEM}>
            <div aria-hidden className={TILE_ROW}>
              {isFolder ? <Stack /> : <Sheet path={path} thumbnail={thumbnail} />}
            </div>
            <span data-testid="message-selection-name" className={NAME}>
              {baseName(path)}
              {isFolder && "/"}
            </span>
          </li>
        );
      })}
      {rest.length > 0 && (
        <li title={rest.join("\n")} className={ITEM}>
          <div aria-hidden className={TILE_ROW}>
            <div className="grid aspect-3/4 w-14 place-items-center rounded-sm border border-border-strong border-dashed font-medium text-muted-foreground text-xs">
              +{rest.length}
            </div>
          </div>
          <span aria-hidden className={NAME}>
            more
          </span>
          <span data-testid="message-selection-name" className="sr-only">
            and {rest.map(baseName).join(", ")}
          </span>
        </li>
      )}
    </ul>
  );
}

function Sheet({
  path,
  thumbnail,
}: {
  readonly path: string;
  readonly thumbnail?: ThumbnailSource;
}) {
  const [image, setImage] = useState<string>();
  useEffect(() => {
    // Belongs to one run of the effect. A request cannot be called back, so a picture that arrives
    // after the path or source has changed is dropped here instead of replacing the newer one.
    let isCurrent = true;
    // Without a thumbnail source the whole chain is skipped, the call to then included, and the
    // extension stays.
    thumbnail?.(path).then(
      (url) => isCurrent && setImage(url),
      // The extension stands in for a document that has no picture.
      () => {},
    );
    // Clearing the picture brings the extension back while the next one loads. The effect runs
    // again whenever the source is a different function, so an owner that passes a new one on each
    // render would make the pictures load anew each time.
    return () => {
      isCurrent = false;
      setImage(undefined);
    };
  }, [path, thumbnail]);
  return (
    <div className={`${SHEET} relative grid place-items-center overflow-hidden`}>
      {image ? (
        <img
          src={image}
          alt=""
          draggable={false}
          className="absolute inset-0 size-full object-contain"
        />
      ) : (
        <span className="font-medium text-[10px] text-neutral-500 tracking-widest">
          {extensionOf(baseName(path))}
        </span>
      )}
    </div>
  );
}

/**
 * Three sheets lie on top of each other, and the upright one comes last so that it covers the two
 * tilted ones. The width of 62px is a 56px sheet plus the 3px by which the others are shifted to
 * either side.
 */
function Stack() {
  const sheet = `${SHEET} absolute top-0.5 left-[3px] border-neutral-300`;
  return (
    <div className="relative h-[78px] w-[62px]">
      <div className={`${sheet} -translate-x-[3px] -rotate-6`} />
      <div className={`${sheet} translate-x-[3px] rotate-5`} />
      <div className={sheet} />
    </div>
  );
}
