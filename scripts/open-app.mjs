// Opens the built app. Where no cloud service is set it gets one on this machine.
import { join } from "node:path";
import { ROOT } from "./files.mjs";
import { launch } from "./launcher.mjs";

process.exit(await launch(join(ROOT, "out/main/index.mjs"), process.argv.slice(2)));
