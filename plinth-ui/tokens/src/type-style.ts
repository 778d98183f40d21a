import type { ThemeTypography } from "./theme-schema.ts";

type TypeStyle = ThemeTypography["body"]["md"];

interface TypeFace {
  /** A CSS family list. */
  readonly family: string;
  readonly weights: { readonly [Weight in keyof TypeStyle]: number };
  readonly size: string;
  /** A multiple of the size. */
  readonly lineHeight: number;
  readonly letterSpacing: string;
}

/** One size of the type scale in its three weights. */
export function typeStyle(face: TypeFace): TypeStyle {
  const inWeight = (weight: number) => ({
    font: `${weight} ${face.size}/${face.lineHeight} ${face.family}`,
    letterSpacing: face.letterSpacing,
  });
  return {
    regular: inWeight(face.weights.regular),
    medium: inWeight(face.weights.medium),
    semibold: inWeight(face.weights.semibold),
  };
}
