/** The viewport width in CSS pixels from which each device class applies. */
export interface Breakpoints {
  readonly mobile: number;
  readonly tablet: number;
  readonly desktop: number;
}

export const defaultBreakpoints: Breakpoints = { mobile: 0, tablet: 768, desktop: 1280 };
