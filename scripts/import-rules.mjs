import { existsSync, readFileSync } from "node:fs";
import { builtinModules } from "node:module";
import { join, posix } from "node:path";
import {
  EXCEPTIONS,
  FLOORS,
  HELPERS,
  NARROW_ROOMS,
  OPEN_ROOMS,
  PAGE_FOLDERS,
  RESERVED_MODULES,
  ROOMS,
  TEST_FILE,
  TEST_GROUND,
} from "./floors.mjs";

const SOURCE_FOLDER = /^(?:src\/[^/]+|harness\/packages\/[^/]+|(?!src\/)[^/]+\/[^/]+)(?=\/)/;
const IMPORT =
  /(?:^|\n)\s*(?:import|export)\s+(type\s)?(?:[^"';]*?\sfrom\s*)?["']([^"']+)["']|\bimport\(\s*["']([^"']+)["']\s*\)/g;
const BUILTINS = new Set(builtinModules);

/**
 * Every import that breaks the table of floors, as one line each.
 * @param {string} root the repository's folder
 * @param {string[]} files its source files, relative, with forward slashes
 */
export function brokenImportRules(root, files) {
  const packages = packageFolders(root, files);
  const imports = new Map(files.map((file) => [file, importsOf(root, file, packages)]));
  const problems = [];
  for (const [file, found] of imports) {
    for (const { target, specifier } of found) {
      const reason = target && whyRefused(file, target);
      if (reason) problems.push(`${file}: imports ${specifier}, ${reason}`);
    }
  }
  return [...problems, ...pagesWithBuiltins(imports)];
}

/**
 * @param {string} file
 * @param {string} target
 */
function whyRefused(file, target) {
  const reserved = /** @type {Record<string, string[]>} */ (RESERVED_MODULES)[target];
  if (reserved && !reserved.includes(file)) return `which only ${reserved.join(", ")} may import`;
  if (EXCEPTIONS[file] === target) return undefined;
  const from = folderOf(file);
  const to = folderOf(target);
  if (!from || !to || to === HELPERS) return undefined;
  if (from === to) return TEST_FILE.test(file) ? undefined : whyRoomRefused(file, target);
  if (TEST_FILE.test(file) && matches(to, TEST_GROUND)) return undefined;
  const allowed = FLOORS.find(([pattern]) => matches(from, String(pattern)))?.[1] ?? [];
  if ([...allowed].some((pattern) => matches(to, pattern))) return undefined;
  return `but ${from} may not import ${to} (scripts/floors.mjs)`;
}

/**
 * @param {string} file
 * @param {string} target a module of the same package
 */
function whyRoomRefused(file, target) {
  for (const [folder, rooms] of Object.entries({ ...ROOMS, ...OPEN_ROOMS })) {
    if (!file.startsWith(`${folder}/`) || !target.startsWith(`${folder}/`)) continue;
    const [from = "", to = ""] = [file, target].map(
      (path) => path.slice(folder.length + 1).split("/")[0],
    );
    const levelOf = (/** @type {string} */ room) =>
      rooms.findIndex((level) => [level].flat().includes(room));
    if (from === to || levelOf(from) < 0) continue;
    if (levelOf(to) < 0 && folder in OPEN_ROOMS) continue;
    const allowed = NARROW_ROOMS[`${folder}/${from}`]?.includes(to) ?? levelOf(to) > levelOf(from);
    if (!allowed) return `but the room ${from} may not import ${to} (scripts/floors.mjs)`;
  }
  return undefined;
}

/** @param {Map<string, { target?: string, specifier: string, erased: boolean }[]>} imports */
function pagesWithBuiltins(imports) {
  const problems = [];
  for (const file of imports.keys()) {
    if (
      TEST_FILE.test(file) ||
      !PAGE_FOLDERS.some((folder) => matches(folderOf(file) ?? "", folder))
    )
      continue;
    const chain = wayToBuiltin(file, imports, new Set());
    if (chain) problems.push(`${file}: pages load it, but it reaches ${chain.join(" -> ")}`);
  }
  return problems;
}

/**
 * @param {string} file
 * @param {Map<string, { target?: string, specifier: string, erased: boolean }[]>} imports
 * @param {Set<string>} seen
 * @returns {string[] | undefined}
 */
function wayToBuiltin(file, imports, seen) {
  if (seen.has(file)) return undefined;
  seen.add(file);
  for (const { target, specifier, erased } of imports.get(file) ?? []) {
    if (erased) continue;
    if (specifier.startsWith("node:") || BUILTINS.has(specifier)) return [specifier];
    const rest = target && wayToBuiltin(target, imports, seen);
    if (rest) return [target, ...rest];
  }
  return undefined;
}

/**
 * @param {string} root
 * @param {string} file
 * @param {Map<string, string>} packages
 */
function importsOf(root, file, packages) {
  const text = readFileSync(join(root, file), "utf8");
  return [...text.matchAll(IMPORT)].map((match) => {
    const specifier = match[2] ?? match[3] ?? "";
    return { specifier, erased: Boolean(match[1]), target: resolve(file, specifier, packages) };
  });
}

/**
 * @param {string} file
 * @param {string} specifier
 * @param {Map<string, string>} packages
 */
function resolve(file, specifier, packages) {
  if (specifier.startsWith("."))
    return posix.join(posix.dirname(file), specifier.replace(/\?.*/, ""));
  const [scope, name, ...path] = specifier.split("/");
  const folder = packages.get(`${scope}/${name}`);
  return folder && posix.join(folder, "src", ...path);
}

/**
 * Package names and their folders, read from the package files themselves.
 * @param {string} root
 * @param {string[]} files
 */
function packageFolders(root, files) {
  const folders = new Set(files.map(folderOf).filter((folder) => folder !== undefined));
  /** @type {Map<string, string>} */
  const packages = new Map();
  for (const folder of folders) {
    const path = join(root, folder, "package.json");
    if (existsSync(path)) packages.set(JSON.parse(readFileSync(path, "utf8")).name, folder);
  }
  return packages;
}

/** @param {string} file */
function folderOf(file) {
  return SOURCE_FOLDER.exec(file)?.[0];
}

/**
 * @param {string} folder
 * @param {string} pattern
 */
function matches(folder, pattern) {
  return pattern.endsWith("/*")
    ? posix.dirname(folder) === pattern.slice(0, -2)
    : folder === pattern;
}
