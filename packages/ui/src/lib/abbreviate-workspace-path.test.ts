/*
 * Checks which end folders of a path stay at the default limit of 42 code units.
 */
import { expect, test } from "vitest";
import { abbreviateWorkspacePath } from "./abbreviate-workspace-path.ts";

/**
 * One unit over the limit, so even a lone name is too long.
 */
const LONG_NAME = "n".repeat(43);

// In the first row "/…/clients/northwind/contracts/2024" has 35 units, and "archive/" would make
// it 43.
test.each([
  ["/srv/shared/archive/clients/northwind/contracts/2024/", "/…/clients/northwind/contracts/2024"],
  ["/srv/contracts//", "/srv/contracts"],
  [`/srv/${LONG_NAME}`, `/…/${LONG_NAME}`],
  [`/${LONG_NAME}`, `/${LONG_NAME}`],
])("%s is shown as %s", (path, shown) => {
  expect(abbreviateWorkspacePath(path)).toBe(shown);
});
