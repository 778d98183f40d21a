import { open } from "node:fs/promises";
import { join } from "node:path";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { Refusal, type Reply, type Route } from "../server/route.ts";

const CHANNEL = "/tessary/mac/stable/arm64";
/** No name that matches can lead out of the folder. */
const PLAIN_NAME = /^\w[\w.-]*$/;

/** The folder whose files the feed serves: "latest-mac.yml", and one folder for each version. */
export function updatesFolder(dataFolder: string): string {
  return join(dataFolder, "updates");
}

/** The update feed. It is empty until a build is put into its folder. */
export function feedRoutes(dataFolder: string): Route[] {
  async function serve(...names: string[]): Promise<Reply> {
    const path = join(updatesFolder(dataFolder), ...names);
    const file = names.every((name) => PLAIN_NAME.test(name)) && (await unlessMissing(open(path)));
    if (!file) throw new Refusal(404, "not_found", "The feed has no such file.");
    const headers = { "content-type": "application/octet-stream" };
    return { status: 200, headers, body: file.createReadStream() };
  }
  return [
    { method: "GET", path: `${CHANNEL}/latest-mac.yml`, handle: () => serve("latest-mac.yml") },
    {
      method: "GET",
      path: `${CHANNEL}/:version/:archive`,
      handle: ({ params: { version = "", archive = "" } }) => serve(version, archive),
    },
  ];
}
