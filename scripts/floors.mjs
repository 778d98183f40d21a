/**
 * Who may import whom: the one table behind the import rules of the linter. Arrows only ever point
 * down. A folder that the table does not name may import nothing of the house.
 */

const CONTRACTS = ["harness/packages/agent-protocol", "packages/desktop-protocol"];

const DESIGN_SYSTEM = ["plinth-ui/core", "plinth-ui/icons", "plinth-ui/tokens"];

const DOCUMENTS_AND_CLOUD = ["runtime-packages/*", "harness/packages/harness"];

const SERVICES = ["packages/agent-runtime", "packages/tavri-auth", "packages/tavri-ops"];

/** Folder patterns and what their modules may import, beside their own folder. The first match holds. */
export const FLOORS = [
  [
    "src/main",
    [...SERVICES, ...DOCUMENTS_AND_CLOUD, ...CONTRACTS, "platform/shell", "resources/*"],
  ],
  ["src/preload", [...CONTRACTS, "platform/shell"]],
  ["src/renderer", ["packages/ui", ...DESIGN_SYSTEM, ...CONTRACTS, ...DOCUMENTS_AND_CLOUD]],

  ["packages/ui", [...DESIGN_SYSTEM, ...CONTRACTS, ...DOCUMENTS_AND_CLOUD]],
  ["packages/desktop-protocol", ["harness/packages/agent-protocol"]],
  ["packages/*", [...DOCUMENTS_AND_CLOUD, ...CONTRACTS]],

  [
    "harness/packages/harness",
    [
      "runtime-packages/runtime-contract",
      "runtime-packages/docbundle",
      "platform/judge-client",
      ...CONTRACTS,
    ],
  ],
  [
    "runtime-packages/authoring",
    [
      "runtime-packages/runtime-contract",
      "runtime-packages/docbundle",
      "runtime-packages/docx-model",
      ...CONTRACTS,
    ],
  ],
  [
    "runtime-packages/native-sdk",
    ["runtime-packages/runtime-contract", "runtime-packages/docbundle", ...CONTRACTS],
  ],
  ["runtime-packages/runtime-contract", ["runtime-packages/docbundle", ...CONTRACTS]],
  ["runtime-packages/docx-renditions", ["runtime-packages/docx-model", ...CONTRACTS]],
  ["runtime-packages/*", CONTRACTS],

  ["plinth-ui/core", ["plinth-ui/icons", "plinth-ui/tokens"]],
  ["plinth-ui/icons", ["plinth-ui/tokens"]],

  ["platform/harness-program", ["packages/tavri-auth", ...DOCUMENTS_AND_CLOUD, ...CONTRACTS]],
];

/** Folders whose modules are loaded by pages: no Node built-in in them or under them. */
export const PAGE_FOLDERS = ["src/renderer", "packages/ui", "plinth-ui/*"];

/** Modules that only the named modules may import. */
export const RESERVED_MODULES = { "src/main/composition.ts": ["src/main/index.ts"] };

/** Tests and benches may also import the layers of the ground, to have something real at the other end. */
export const TEST_GROUND = "platform/*";
export const TEST_FILE = /\.(?:test|bench|gallery)\.tsx?$|\/(?:testing|gallery)\//;
