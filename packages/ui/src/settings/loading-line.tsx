import { ProgressSpinner } from "@kyr/core/primitives/progress-spinner.tsx";

/** A small spinner, which `name` names for assistive technology, beside a word. */
export function LoadingLine({ name, children }: { name: string; children: string }) {
  return (
    <div className="flex items-center gap-2 text-muted-foreground">
      <ProgressSpinner size="sm" aria-label={name} />
      {children}
    </div>
  );
}
