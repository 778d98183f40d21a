// Finds the packages that bundles are made of, and reads their licences.
import { existsSync, globSync, readFileSync } from "node:fs";
import { join, relative } from "node:path";

/** In the package's folder, or beside the fonts and data that it ships one folder below. */
const LICENCE_FILES = "{,*/}{LICEN[CS]E,Licen[cs]e,licen[cs]e,COPYING,NOTICE}*";
const CODE_FILE = /\.([cm]?[jt]s|map|json)$/;

/**
 * The folders, relative to `root`, of the installed packages in which these files lie.
 * @param {string} root
 * @param {string[]} files
 */
export function packageFoldersOf(root, files) {
  const folders = files.flatMap((file) => {
    const folder = /^\0?(.*\/node_modules\/(?:@[^/]+\/)?[^/]+)\//.exec(file)?.[1];
    return folder ? [relative(root, folder)] : [];
  });
  return [...new Set(folders)];
}

/**
 * One notice for each version of a package, sorted by name.
 * @param {string[]} folders
 */
export function noticesOf(folders) {
  const notices = new Map(
    folders.map(readNotice).map((one) => [`${one.name} ${one.version}`, one]),
  );
  return [...notices].sort(([a], [b]) => a.localeCompare(b, "en")).map(([, notice]) => notice);
}

/** @param {string} folder */
function readNotice(folder) {
  const manifest = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  /** @type {{ name: string, version: string }} */
  const { name, version } = manifest;
  /** @type {string} */
  const license = manifest.license?.type ?? manifest.license ?? "Not stated";
  const author = manifest.author?.name ?? manifest.author ?? `the authors of ${name}`;
  return { name, version, license, text: licenceText(folder) || standardText(license, author) };
}

/**
 * For a package that names its licence and ships no text of it.
 * @param {string} license
 * @param {string} author
 */
function standardText(license, author) {
  const file = join(import.meta.dirname, "licences", `${license}.txt`);
  const terms = existsSync(file) ? readFileSync(file, "utf8").trim() : `Licence: ${license}`;
  return `This package ships no licence file. It is published under these terms.\n\nCopyright (c) ${author}\n\n${terms}`;
}

/** @param {string} folder */
function licenceText(folder) {
  const files = globSync(LICENCE_FILES, { cwd: folder, withFileTypes: true })
    .filter((entry) => entry.isFile() && !CODE_FILE.test(entry.name))
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
    .sort((a, b) => Number(a.includes("/")) - Number(b.includes("/")) || a.localeCompare(b, "en"));
  const texts = files.map((file) => readFileSync(join(folder, file), "utf8").trim());
  return texts
    .map((text, index) => (index === 0 ? text : `----- ${files[index]} -----\n\n${text}`))
    .filter((_, index) => texts.indexOf(texts[index] ?? "") === index)
    .join("\n\n");
}
