import { CloseIcon } from "@kyr/icons/icons-8.tsx";
import { extensionOf } from "../../lib/desk-model.ts";

/** The documents that are attached to a request. */
export interface ComposerAttachments {
  readonly names: readonly string[];
  /** An addition is under way. */
  readonly adding: boolean;
  /** The tooltip of the list. */
  readonly title?: string;
  /** Without it the cards have no remove button. */
  readonly onRemove?: (index: number) => void;
}

const CARD =
  "relative flex min-h-16 w-36 flex-col justify-between gap-1.5 rounded-md border bg-surface-medium p-2 text-xs leading-tight";

/** One card for each attached document, and their announcement for screen readers. */
export function AttachmentCards({ names, adding, title, onRemove }: ComposerAttachments) {
  const attached = names.length > 0 && `Attached ${names.join(", ")}`;
  return (
    <>
      <span aria-live="polite" className="sr-only">
        {adding ? "Adding…" : attached}
      </span>
      {(attached || adding) && (
        <ul
          aria-label="Attached documents"
          title={title}
          // Without buttons in it, the keyboard could not scroll the list.
          tabIndex={onRemove ? undefined : 0}
          className="flex max-h-32 flex-wrap gap-2 overflow-y-auto rounded-t-lg px-3 pt-3 outline-ring -outline-offset-2 focus-visible:outline-2"
        >
          {names.map((name, index) => (
            <AttachmentCard
              // biome-ignore lint/suspicious/noArrayIndexKey: two documents may have the same name
              key={`${index}:${name}`}
              name={name}
              onRemove={onRemove && (() => onRemove(index))}
            />
          ))}
          {adding && (
            <li
              aria-hidden
              className={`${CARD} border-dashed text-muted-foreground motion-safe:animate-pulse`}
            >
              Adding…
            </li>
          )}
        </ul>
      )}
    </>
  );
}

function AttachmentCard({
  name,
  onRemove,
}: {
  readonly name: string;
  readonly onRemove?: () => void;
}) {
  const type = extensionOf(name);
  return (
    <li className={CARD}>
      <span className="wrap-anywhere line-clamp-3">{name}</span>
      {type && (
        <span className="max-w-full self-start truncate rounded-sm border bg-card px-1 py-px font-medium text-[10px] text-muted-foreground tracking-wide">
          {type}
        </span>
      )}
      {onRemove && (
        <button
          type="button"
          aria-label={`Remove ${name}`}
          className="absolute -top-1.5 -right-1.5 grid size-5 cursor-pointer place-items-center rounded-full border bg-card text-muted-foreground shadow-xs outline-ring transition-colors hover:text-foreground focus-visible:outline-2"
          onClick={onRemove}
        >
          <CloseIcon size={8} />
        </button>
      )}
    </li>
  );
}
