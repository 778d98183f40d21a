import type { ReactNode } from "react";

/** The classes of an underlined link in running text. */
export const TEXT_LINK =
  "cursor-pointer rounded-control text-left underline decoration-current/40 underline-offset-2 outline-offset-2 hover:decoration-current";

/** A button that looks like a link in the text around it. */
export function TextButton({ onPress, children }: { onPress(): void; children: ReactNode }) {
  return (
    <button type="button" className={TEXT_LINK} onClick={() => onPress()}>
      {children}
    </button>
  );
}
