/**
 * The link to a launcher: a parent process that runs services for the app, and therefore has to start
 * the app again itself. It gives the app Node's IPC channel, and in this variable, as JSON, the earlier
 * values of those variables that it has changed for the app. A new one was null.
 */
export const LAUNCHER_VARIABLE = "KYR_BEFORE_LAUNCHER";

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

/** The environment as it was before a launcher changed it, for other programs that the app starts. */
export function environmentBeforeLauncher(): NodeJS.ProcessEnv {
  const { [LAUNCHER_VARIABLE]: changed = "{}", ...env } = process.env;
  for (const [name, value] of Object.entries<string | null>(JSON.parse(changed))) {
    if (value === null) delete env[name];
    else env[name] = value;
  }
  return env;
}

/** Returns the function that asks for a relaunch, or undefined when no launcher started this process. */
export function connectLauncher({
  onGone,
  onSettings,
  listening,
}: LauncherEvents): (() => void) | undefined {
  const hasLauncher = process.env[LAUNCHER_VARIABLE] !== undefined;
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
