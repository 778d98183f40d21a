/*
 * Draws a progress indicator with an optional label beside it. The size gives the side, and from
 * that follow the radius and the circumference, which the root hands down to the arc as a CSS
 * variable. The variant decides whether Indicator draws a track with a moving arc, the track alone
 * or an icon. The progress bar's role and name belong to the inner element, while ref, class,
 * style and block attributes go to the root.
 */
import * as marks16 from "@kyr/icons/icons-16.tsx";
import * as marks20 from "@kyr/icons/icons-20.tsx";
import { propertyOf } from "@kyr/tokens/token-contract.ts";
import { memo, type ReactNode, type Ref } from "react";
import { type AriaProgressBarProps, useProgressBar } from "react-aria/useProgressBar";
import { joinClassNames } from "../styles/join-class-names.ts";
import type { RootProps } from "../utils/root-props.ts";
import {
  arcClass,
  circumferenceVar,
  indicatorClass,
  labelClass,
  markVariants,
  spinnerClass,
  trackClass,
} from "./progress-spinner-styles.css.ts";

type SpinnerVariant = "active" | "inactive" | "success" | "error";

export interface ProgressSpinnerProps
  extends RootProps,
    Pick<AriaProgressBarProps, "aria-label" | "aria-labelledby" | "id"> {
  /** 16 px or 20 px wide; "md" by default. */
  readonly size?: "sm" | "md";
  /** Whether the work goes on, waits, or how it ended; "active" by default. */
  readonly variant?: SpinnerVariant;
  /** Stands beside the indicator and names it. */
  readonly label?: ReactNode;
  readonly ref?: Ref<HTMLDivElement>;
}

const SIDES = { sm: 16, md: 20 } as const;

/** Shows that work of unknown length is under way. */
export const ProgressSpinner = memo(function ProgressSpinner({
  size = "md",
  variant = "active",
  label,
  className,
  style,
  ref,
  "data-block-id": blockId,
  "data-block-class": blockClass,
  ...naming
}: ProgressSpinnerProps) {
  // Given a label, the hook names the progress bar by the id in labelProps, so these must stay on
  // the label's span. Being indeterminate, the bar reports no current value.
  const { progressBarProps, labelProps } = useProgressBar({
    ...naming,
    label,
    isIndeterminate: true,
  });
  const side = SIDES[size];
  // The 3px stroke reaches 1.5px beyond the radius, so taking off 2px keeps it inside the drawing:
  // 16 gives 6, and 20 gives 8.
  const radius = side / 2 - 2;
  // About 37.7px for a radius of 6. The unit is needed because the stylesheet subtracts 1px from
  // the value in calc().
  const circumference = { [propertyOf(circumferenceVar)]: `${2 * Math.PI * radius}px` };
  return (
    <div
      ref={ref}
      className={joinClassNames(spinnerClass, "PlinthUI-ProgressSpinner", className)}
      style={{ ...circumference, ...style }}
      data-block-id={blockId}
      data-block-class={blockClass}
    >
      <div {...progressBarProps} className={indicatorClass}>
        <Indicator variant={variant} side={side} radius={radius} />
      </div>
      {label && (
        <span {...labelProps} className={labelClass}>
          {label}
        </span>
      )}
    </div>
  );
});

interface IndicatorProps {
  readonly variant: SpinnerVariant;
  readonly side: 16 | 20;
  readonly radius: number;
}

function Indicator({ variant, side, radius }: IndicatorProps) {
  if (variant === "success" || variant === "error") {
    // Both icon modules export the same names, so the side alone picks the set.
    const { CheckmarkCircleIcon, SlashCircleIcon } = side === 16 ? marks16 : marks20;
    const Mark = variant === "success" ? CheckmarkCircleIcon : SlashCircleIcon;
    return <Mark size={side} className={markVariants({ variant })} />;
  }
  // Track and arc get the same centre and radius, so the arc runs exactly on the track.
  const circle = { cx: side / 2, cy: side / 2, r: radius };
  return (
    <svg width={side} height={side} viewBox={`0 0 ${side} ${side}`} aria-hidden="true">
      <circle {...circle} className={trackClass} />
      {variant === "active" && <circle {...circle} className={arcClass} />}
    </svg>
  );
}
