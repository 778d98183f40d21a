/**
 * The import rules of the linter, as one table. Imports only point down. A folder that the table
 * does not name may import no other folder of the project.
 */

const CONTRACTS = ["harness/packages/agent-protocol", "packages/desktop-protocol"];

const DESIGN_SYSTEM = ["plinth-ui/core", "plinth-ui/icons", "plinth-ui/tokens"];

const DOCUMENTS_AND_CLOUD = ["runtime-packages/*", "harness/packages/harness"];

const SERVICES = ["packages/agent-runtime", "packages/tavri-auth", "packages/tavri-ops"];

/** Folder patterns and what their modules may import, beside their own folder. The first match holds. */
export const FLOORS = [
  [
    "src/main",
    [
      ...SERVICES,
      ...DOCUMENTS_AND_CLOUD,
      ...CONTRACTS,
      "platform/shell",
      "platform/updater",
      "resources/*",
    ],
  ],
  ["src/preload", [...CONTRACTS, "platform/shell"]],
  ["src/renderer", ["packages/ui", ...DESIGN_SYSTEM, ...CONTRACTS, ...DOCUMENTS_AND_CLOUD]],

  ["packages/node-kit", []],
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

  [
    "platform/harness-program",
    [
      "packages/tavri-auth",
      "platform/pdf-text",
      "platform/pagewell-viewer",
      ...DOCUMENTS_AND_CLOUD,
      ...CONTRACTS,
    ],
  ],
  ["platform/local-services", ["platform/pdf-text"]],
  ["platform/pagewell-viewer", ["platform/pdf-text"]],
];

/** General helpers with no knowledge of the app. Every folder may import them. */
export const HELPERS = "packages/node-kit";

/**
 * The rooms of crowded folders, from the top down. A room imports only the rooms after it; rooms in
 * one list stand side by side and don't import each other. Modules outside the rooms may import all
 * of them, and no room imports those.
 * @type {Record<string, (string | string[])[]>}
 */
export const ROOMS = {
  "src/main": [
    "api",
    "agents",
    "window",
    "live-documents",
    "canvas",
    "pages",
    "citations",
    "workspaces",
    "account",
    "settings",
    "app",
    "diagnostics",
  ],
  "src/renderer": ["layout", "account", "jobs", "chat", "canvas", "desk", "shared"],
  "packages/agent-runtime/src": ["tasks", ["worker", "citations", "files"]],
  "packages/ui/src/chat": [["composer", "messages"], "markdown"],
  "packages/ui/src/viewer": [["docx", "pdf", "text"], "shared"],
  "platform/harness-program/src": [
    "turn",
    "tools",
    "app",
    "documents",
    ["model", "external"],
    "session",
  ],
  "platform/inkwright-engine/src": [
    "editor",
    "document",
    ["draft", "formats"],
    "edits",
    "model",
    "package",
    "xml",
  ],
  "platform/inkwright-engine/src/editor": [
    "chrome",
    ["actions", "surface"],
    "commands",
    "projection",
  ],
  "plinth-ui/core/src": [
    ["tabs", "alert"],
    "lists",
    "dialogs",
    "fields",
    "buttons",
    ["popover", "tooltip"],
    "overlays",
    ["messages", "theme"],
    "primitives",
    "styles",
    "utils",
  ],
};

/**
 * Folders whose rooms are ordered as in `ROOMS`, but share the folder with modules that any room may
 * import.
 * @type {Record<string, string[]>}
 */
export const OPEN_ROOMS = { "packages/ui/src": ["inbox", "files", "viewer", "chat", "lib"] };

/**
 * Rooms that may import fewer rooms than those after them.
 * @type {Record<string, string[]>}
 */
export const NARROW_ROOMS = {
  "src/main/agents": ["live-documents", "account", "settings", "app", "diagnostics"],
  "src/main/window": ["live-documents", "canvas", "pages", "app", "diagnostics"],
  "src/main/live-documents": ["canvas", "pages"],
  "src/main/canvas": ["pages"],
  "src/main/pages": [],
  "src/main/citations": [],
  "src/main/workspaces": [],
  "src/main/account": [],
  "src/main/settings": [],
};

/**
 * Single imports that the tables above would refuse, by the module that makes them.
 * @type {Record<string, string>}
 */
export const EXCEPTIONS = {
  "packages/ui/src/chat/testing/bench-page.tsx": "src/renderer/styles.css",
  "src/main/canvas/canvas-stylesheet.ts": "src/renderer/styles.css",
  "packages/ui/src/testing/render-screen.tsx": "src/renderer/styles.css",
  "packages/ui/src/viewer/testing/large-text.tsx": "src/renderer/styles.css",
};

/** Folders whose modules are loaded by pages: no Node built-in in them or under them. */
export const PAGE_FOLDERS = ["src/renderer", "packages/ui", "plinth-ui/*"];

/** Modules that only the named modules may import. */
export const RESERVED_MODULES = { "src/main/composition.ts": ["src/main/start-app.ts"] };

/** Tests and benches may also import the layers of the ground, to have something real at the other end. */
export const TEST_GROUND = "platform/*";
export const TEST_FILE = /\.(?:test|bench|gallery)\.tsx?$|\/(?:testing|gallery)\//;
