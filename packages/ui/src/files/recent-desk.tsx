import type { DeskListing } from "@kyr/desktop-protocol/results.ts";
import { useEffect, useRef, useState } from "react";
import { baseName } from "../lib/base-name.ts";
import type { ThumbnailSource } from "../lib/desk-model.ts";
import { errorMessage } from "../lib/error-message.ts";
import { DAY_MS } from "../lib/relative-time.ts";
import { formatCount } from "../lib/tavri-usage.ts";
import { SheetFan } from "./sheets.tsx";
import { useThumbnails } from "./use-thumbnails.ts";

/** The folder of a recent job. */
export interface RecentFolder {
  path: string;
  /** Milliseconds since the Unix epoch. */
  lastUsedAt: number;
}

interface RecentDeskProps {
  recent: RecentFolder;
  listing: (path: string) => Promise<DeskListing>;
  thumbnail: ThumbnailSource;
  onOpen: () => void;
  disabled: boolean;
}

/** The tile that offers a recent folder. One that can't be listed can still be tried. */
export function RecentDesk({ recent, listing, thumbnail, onOpen, disabled }: RecentDeskProps) {
  const { path, lastUsedAt } = recent;
  const [{ desk, failure }, setOutcome] = useState<{ desk?: DeskListing; failure?: string }>({});
  useEffect(() => {
    let isCurrent = true;
    setOutcome({});
    listing(path).then(
      (listed) => isCurrent && setOutcome({ desk: listed }),
      (error) => isCurrent && setOutcome({ failure: errorMessage(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [path, listing]);

  const ref = useRef<HTMLButtonElement>(null);
  const firstFiles = desk?.groups.flatMap(({ files }) => files).slice(0, 3) ?? [];
  const previews = useThumbnails(firstFiles, thumbnail, ref);
  const count = desk
    ? fileCountLabel(desk.summary.documentCount, desk.summary.countsTruncated)
    : "Counting…";
  const details = `${failure === undefined ? count : "Unavailable"} · ${lastUsedLabel(lastUsedAt)}`;

  return (
    <button
      ref={ref}
      type="button"
      aria-label={`Open desk ${baseName(path)}, ${details}`}
      title={failure ?? path}
      disabled={disabled}
      onClick={onOpen}
      className="group/card flex w-36 flex-col items-center rounded-lg px-2 pt-2 pb-3 outline-ring transition-colors focus-visible:outline-2 enabled:cursor-pointer enabled:hover:bg-surface-medium disabled:opacity-50"
    >
      <span className="w-20">
        <SheetFan images={previews} loose />
      </span>
      <span className="wrap-anywhere mt-2 line-clamp-2 font-medium text-[13px] leading-snug">
        {baseName(path)}
      </span>{" "}
      <span className="mt-0.5 text-muted-foreground text-xs">{details}</span>
    </button>
  );
}

/** When a folder was last used, in calendar days of the local time zone. */
export function lastUsedLabel(time: number, now = Date.now()): string {
  const days = Math.round((calendarDate(now) - calendarDate(time)) / DAY_MS);
  if (days <= 0) return "today";
  if (days === 1) return "yesterday";
  if (days < 7) return `${days} days ago`;
  return days < 14 ? "last week" : new Date(time).toLocaleDateString();
}

/** The local date as midnight UTC, so that daylight-saving time makes no day longer than another. */
function calendarDate(time: number): number {
  const date = new Date(time);
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
}

/** How many files a folder holds, such as "No files" or "1,204+ files". */
export function fileCountLabel(count: number, truncated: boolean): string {
  if (truncated) return `${formatCount(count)}+ files`;
  if (count === 0) return "No files";
  return `${formatCount(count)} ${count === 1 ? "file" : "files"}`;
}
