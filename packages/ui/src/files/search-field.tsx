/*
 * Draws a search input that keeps no text of its own: the parent supplies it, receives each edit
 * and does any filtering.
 */
import { SearchIcon } from "@kyr/icons/icons-24.tsx";

interface SearchFieldProps {
  /** The field's name and its placeholder. */
  label: string;
  /**
   * An edit doesn't last unless the parent stores what `onChange` reports and passes it back here.
   */
  value: string;
  onChange: (value: string) => void;
  disabled?: boolean;
  className?: string;
}

/** A small field with a magnifier, whose text narrows a list as it is typed. */
export function SearchField({
  label,
  value,
  onChange,
  disabled,
  className = "",
}: SearchFieldProps) {
  // The icon ignores the pointer, so a click on it reaches the input beneath. Tailwind's default
  // scale ends it at 8 + 16 = 24px, inside the input's 30px left padding, so text never runs under
  // it.
  return (
    <div className={`relative ${className}`}>
      <SearchIcon
        size={16}
        aria-hidden
        className="pointer-events-none absolute top-2 left-2 text-muted-foreground"
      />
      <input
        type="search"
        aria-label={label}
        placeholder={label}
        value={value}
        disabled={disabled}
        spellCheck={false}
        onChange={(event) => onChange(event.target.value)}
        className="h-8 w-full select-text text-ellipsis rounded-md border border-input bg-background pr-2 pl-7.5 text-[13px] outline-ring -outline-offset-1 placeholder:text-text-placeholder focus-visible:outline-2 disabled:opacity-50 [&::-webkit-search-cancel-button]:hidden"
      />
    </div>
  );
}
