import postcss, { type AtRule, type ChildNode, type Root } from "postcss";
import type { Plugin } from "vite";

const ROOT_LAYER = "plu";
const SUB_LAYERS = ["plu-reset", "plu-base", "plu-variants", "plu-compound-variants"];

/**
 * Gives a built page one stylesheet, with one block for each cascade layer of the design system. While
 * developing, each component brings a sheet of its own, which comes to the same on the screen.
 *
 * The page's own stylesheet says where the design system stands among its layers, in a statement such
 * as `@layer base, plu, utilities;`. That is put first, for the bundler doesn't keep the order in which
 * modules of different chunks import their styles.
 */
export function gatherStyleLayersPlugin(): Plugin {
  let order = "";
  return {
    name: "gather-style-layers",
    enforce: "post",
    config: () => ({ build: { cssCodeSplit: false } }),
    transform: {
      order: "pre",
      filter: { id: /\.css$/ },
      handler(code) {
        order = layerOrderIn(code) ?? order;
      },
    },
    generateBundle(_options, bundle) {
      for (const file of Object.values(bundle)) {
        if (file.type !== "asset" || !file.fileName.endsWith(".css")) continue;
        file.source = order + gatherStyleLayers(file.source.toString());
      }
    },
  };
}

/** The statement that orders our layers among others, if a sheet has one. */
function layerOrderIn(css: string): string | undefined {
  const statements = Array.from(css.matchAll(/@layer([^;{]+);/g));
  return statements.find(([, names = ""]) => {
    const list = names.split(",").map((name) => name.trim());
    return list.length > 1 && list.includes(ROOT_LAYER);
  })?.[0];
}

/**
 * Moves every rule of the design system into one block, which stands where its first rule stood: its
 * layers in their order, then the rules that belong to none of them, then their animations. Rules
 * of one layer keep their order.
 */
export function gatherStyleLayers(css: string): string {
  const sheet = postcss.parse(css);
  const gathered = new Map<string, ChildNode[]>(SUB_LAYERS.map((name) => [name, []]));
  const unlayered: ChildNode[] = [];
  const blocks = sheet.nodes.filter((node) => isLayer(node)).filter(isOurs);
  const [first] = blocks;
  if (!first) return css;

  const place = (block: AtRule, path: string[]) => {
    const rules = gathered.get(path[1] ?? "") ?? unlayered;
    for (const node of block.nodes?.slice() ?? []) {
      if (isLayer(node)) place(node, [...path, ...layerPath(node)]);
      else rules.push(node);
    }
  };
  for (const block of blocks) place(block, layerPath(block));

  const root = postcss.atRule({ name: "layer", params: ROOT_LAYER, nodes: [] });
  for (const [params, nodes] of gathered)
    root.append(postcss.atRule({ name: "layer", params, nodes: [] }).append(nodes));
  root.append(unlayered);
  root.append(animationsOf(root, sheet));
  first.before(root);
  for (const block of blocks) block.remove();
  return sheet.toString();
}

function isLayer(node: ChildNode): node is AtRule {
  return node.type === "atrule" && node.name === "layer";
}

/** A statement that orders our layers among those of the app is left where it stands. */
function isOurs(layer: AtRule): boolean {
  const names = layer.params.split(",").map((name) => name.trim());
  return names.every((name) => name === ROOT_LAYER || name.startsWith(`${ROOT_LAYER}.`));
}

function layerPath(layer: AtRule): string[] {
  return layer.params.trim().split(".");
}

/** The keyframes that these rules name; style files can't put them into a layer themselves. */
function animationsOf(rules: AtRule, sheet: Root): ChildNode[] {
  const named = new Set<string>();
  rules.walkDecls(/^animation(?:-name)?$/, ({ value }) => {
    for (const word of value.split(/[\s,]+/)) named.add(word);
  });
  return sheet.nodes.filter(
    (node) => node.type === "atrule" && node.name === "keyframes" && named.has(node.params),
  );
}
