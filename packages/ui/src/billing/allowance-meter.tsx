import type { AllowanceMeterValue } from "../lib/tavri-usage.ts";

/** The classes of the text and of the bar in each state. */
export const METER_TONE = {
  ok: { text: "text-muted-foreground", bar: "bg-brand" },
  low: { text: "text-support-warning-strong", bar: "bg-warning" },
  out: { text: "text-support-error-strong", bar: "bg-destructive" },
};

/** How much of the plan's allowance is left. */
export function AllowanceMeter({ allowance }: { allowance: AllowanceMeterValue }) {
  const { label, fraction, state } = allowance;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a meter element does not show its children
    <div
      role="meter"
      aria-label="Plan allowance"
      aria-valuemin={0}
      aria-valuemax={1}
      aria-valuenow={fraction}
      aria-valuetext={label}
      className="flex flex-col gap-1.5 px-4 pt-3 text-[11px] leading-4"
    >
      <div className="flex justify-between gap-2 whitespace-nowrap">
        <span className="text-muted-foreground">Plan allowance</span>
        <span className={`truncate tabular-nums ${METER_TONE[state].text}`}>{label}</span>
      </div>
      <div className="h-1 overflow-clip rounded-full bg-foreground/10">
        <div
          className={`h-full ${METER_TONE[state].bar}`}
          style={{ width: `${fraction * 100}%` }}
        />
      </div>
    </div>
  );
}
