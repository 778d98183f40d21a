// Loaded into each of the app's Node processes. On a signal it writes down how many bytes the
// process keeps after a garbage collection, in its heap and in buffers.
import { renameSync, writeFileSync } from "node:fs";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { isMainThread } from "node:worker_threads";

if (isMainThread) {
  process.on("SIGUSR2", () => {
    setFlagsFromString("--expose-gc");
    const collect: () => void = runInNewContext("gc");
    // The first collection only schedules the release of buffers.
    collect();
    collect();
    const { heapUsed, external } = process.memoryUsage();
    const file = `${process.env.TEST_HEAP_REPORTS}/${process.pid}`;
    writeFileSync(`${file}.tmp`, String(heapUsed + external));
    renameSync(`${file}.tmp`, file);
  });
}
