import { join } from "node:path";
import { openBuiltSite } from "@kyr/shell/testing/built-site.ts";

/** Builds the gallery as it would be published, and starts a browser to look at it. */
export async function openBuiltGallery() {
  const site = await openBuiltSite({ configFile: join(import.meta.dirname, "vite.config.ts") });
  return {
    ...site,
    /** The address of the page that shows the examples, without its parameters. */
    stage: `${site.address}stage.html`,
  };
}
