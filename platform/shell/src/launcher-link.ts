/**
 * The link to a launcher: a parent process that runs services for the app, and therefore has to start
 * the app again itself. It sets this variable and gives the app Node's IPC channel.
 */
export const LAUNCHER_VARIABLE = "KYR_HAS_LAUNCHER";

/** Asks the launcher to start the app again once it has ended. */
export const RELAUNCH_MESSAGE = "relaunch";

/** What the app hears from its launcher. */
export interface LauncherEvents {
  onGone(): void;
  /** The launcher's services have moved: these variables of the environment have new values. */
  onSettings(changed: Record<string, string>): void;
  /** Resolves when the app listens for new settings. */
  listening: Promise<void>;
}

/** Returns the function that asks for a relaunch, or undefined when no launcher started this process. */
export function connectLauncher({
  onGone,
  onSettings,
  listening,
}: LauncherEvents): (() => void) | undefined {
  const hasLauncher = process.env[LAUNCHER_VARIABLE] === "1";
  // Child processes must not inherit the variable.
  delete process.env[LAUNCHER_VARIABLE];
  if (!hasLauncher || !process.send) return undefined;
  // Node keeps earlier messages for the first listener.
  void listening.then(() => process.on("message", onSettings));
  if (process.connected) process.on("disconnect", onGone);
  else setImmediate(onGone);
  // Sending fails only when the launcher has gone, and the app then quits anyway.
  return () => void process.send?.(RELAUNCH_MESSAGE, () => {});
}
