// Opens the built app. Where no cloud service is set it gets one on this machine. With `--dev` the page
// comes from its sources, so that changes to it show without a restart.
import { join } from "node:path";
import { ROOT } from "./files.mjs";
import { launch } from "./launcher.mjs";

const args = process.argv.slice(2);
if (args[0] === "--dev") {
  args.shift();
  const { servePage } = await import("./page-server.mjs");
  process.env.KYR_RENDERER_URL = await servePage();
}
process.exit(await launch(join(ROOT, "out/main/index.mjs"), args));
