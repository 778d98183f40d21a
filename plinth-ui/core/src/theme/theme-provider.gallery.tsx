/*
 * Draws the theme's design tokens as captioned swatches. Each exported component hands one token
 * group to Samples, together with a look that turns a token's value into inline styles. Samples
 * flattens the group with leavesOf and draws a Sample for each leaf, so a step added to a group
 * appears without a change here.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import type { CSSProperties, ReactNode } from "react";
import { Box } from "../primitives/box.tsx";
import { checkerboardStyle } from "../primitives/shared-styles.css.ts";

const { color, elevation, opacity, rounded, spacing } = themeTokenVars;

/**
 * A tree of any depth: a string is a token's value, an object is a further group of steps.
 */
type Tokens = { readonly [step: string]: string | Tokens };

function Samples(props: { tokens: Tokens; look: (value: string) => CSSProperties }) {
  return (
    <Box display="flex" flexWrap="wrap" gap="lg">
      {leavesOf(props.tokens).map(([name, value]) => (
        <Sample key={name} name={name}>
          <div className={checkerboardStyle({ size: "sm" })} style={props.look(value)} />
        </Sample>
      ))}
    </Box>
  );
}

function Sample({ name, children }: { name: string; children: ReactNode }) {
  return (
    <Box elementType="figure" margin="none" typography="label.sm.regular" style={{ width: 192 }}>
      {children}
      <Box elementType="figcaption" marginTop="sm">
        {name}
      </Box>
    </Box>
  );
}

/**
 * Walks the tree depth first and joins the steps with dots: { border: { medium: v } } gives
 * [["border.medium", v]]. The path passed down already ends in its dot, and an empty group adds
 * nothing.
 */
function leavesOf(tokens: Tokens, path = ""): [name: string, value: string][] {
  return Object.entries(tokens).flatMap(([step, below]) =>
    typeof below === "string" ? [[path + step, below]] : leavesOf(below, `${path}${step}.`),
  );
}

/**
 * An inset shadow of 24px, as much as the swatch is high, fills it with the colour and leaves the
 * background to the checkerboard class.
 */
export function Colors() {
  return (
    <Samples
      tokens={color}
      look={(value) => ({
        height: 24,
        border: `1px solid ${color.border.medium}`,
        boxShadow: `inset 0 0 0 24px ${value}`,
      })}
    />
  );
}

export function Spacing() {
  return (
    <Samples
      tokens={spacing}
      look={(width) => ({ width, height: 12, background: color.icon.primary })}
    />
  );
}

export function Corners() {
  return (
    <Samples
      tokens={rounded}
      look={(borderRadius) => ({
        height: 48,
        borderRadius,
        background: color.background.secondary.medium,
      })}
    />
  );
}

export function Elevation() {
  return (
    <Samples
      tokens={elevation}
      look={(boxShadow) => ({ height: 48, boxShadow, background: color.background.primary.subtle })}
    />
  );
}

export function Opacity() {
  return (
    <Samples
      tokens={opacity}
      look={(value) => ({ height: 24, opacity: value, background: color.icon.primary })}
    />
  );
}
