import { type Breakpoints, defaultBreakpoints } from "@kyr/tokens/breakpoints.ts";
import { createContext, type ReactNode } from "react";

export const BreakpointsContext = createContext<Breakpoints>(defaultBreakpoints);

/** Sets the window widths at which everything below changes its device class. */
export function BreakpointsProvider(props: {
  readonly breakpoints?: Breakpoints;
  readonly children?: ReactNode;
}) {
  return (
    <BreakpointsContext value={props.breakpoints ?? defaultBreakpoints}>
      {props.children}
    </BreakpointsContext>
  );
}
