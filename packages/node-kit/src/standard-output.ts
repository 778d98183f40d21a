/**
 * Lets this process run on when nobody reads its output any more, for example because the terminal
 * was closed. Otherwise each failed write is an uncaught exception, and reporting that one fails too.
 */
export function ignoreClosedOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
}
