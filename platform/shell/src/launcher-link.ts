/**
 * The link to a launcher: a parent process that runs services for the app, and therefore has to start
 * the app again itself. It sets this variable and gives the app Node's IPC channel.
 */
export const LAUNCHER_VARIABLE = "KYR_HAS_LAUNCHER";

/** Asks the launcher to start the app again once it has ended. */
export const RELAUNCH_MESSAGE = "relaunch";

/** Returns the function that asks for a relaunch, or undefined when no launcher started this process. */
export function connectLauncher(onLauncherGone: () => void): (() => void) | undefined {
  const hasLauncher = process.env[LAUNCHER_VARIABLE] === "1";
  // Child processes must not inherit the variable.
  delete process.env[LAUNCHER_VARIABLE];
  if (!hasLauncher || !process.send) return undefined;
  if (process.connected) process.on("disconnect", onLauncherGone);
  else setImmediate(onLauncherGone);
  // Sending fails only when the launcher has gone, and the app then quits anyway.
  return () => void process.send?.(RELAUNCH_MESSAGE, () => {});
}
