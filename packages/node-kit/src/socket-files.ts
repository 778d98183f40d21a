import { readdirSync, rm } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";

/** The paths in a folder whose names match; none when the folder can't be read. */
export function socketsIn(folder: string, name: RegExp): string[] {
  try {
    return readdirSync(folder).flatMap((entry) => (name.test(entry) ? join(folder, entry) : []));
  } catch {
    return [];
  }
}

/** Removes, in the background, the socket files that killed processes left: nobody listens at them. */
export function removeStaleSockets(folder: string, name: RegExp): void {
  for (const path of socketsIn(folder, name)) {
    const socket = connect(path, () => socket.destroy());
    socket.on("error", ({ code }: NodeJS.ErrnoException) => {
      if (code === "ECONNREFUSED" || code === "ENOTSOCK") rm(path, () => {});
    });
  }
}
