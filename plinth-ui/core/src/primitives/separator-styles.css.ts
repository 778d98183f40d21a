import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { variantStyles } from "../styles/style-toolkit.ts";

const { border } = themeTokenVars.color;

export const separatorVariants = variantStyles({
  base: { atomic: { border: "none", margin: "none", flexShrink: "0" } },
  variants: {
    orientation: {
      horizontal: { atomic: { width: "full" }, own: { height: 1 } },
      // A height of 100% resolves to zero in a row that is sized by its content.
      vertical: { atomic: { alignSelf: "stretch" }, own: { width: 1, minHeight: "100%" } },
    },
    variant: {
      primary: { own: { backgroundColor: border.subtle } },
      secondary: { own: { backgroundColor: border.medium } },
    },
  },
});
