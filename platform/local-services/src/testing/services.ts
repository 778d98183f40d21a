/*
 * Starts local services for a test and closes them when it finishes.
 */
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { onTestFinished } from "vitest";
import { type LocalServices, type LocalServicesOptions, startLocalServices } from "../start.ts";

/** Services that end with the running test. */
export async function startTestServices(
  options: Partial<LocalServicesOptions> = {},
): Promise<LocalServices> {
  // Options are spread last, so a given `dataFolder` replaces the temporary one.
  const services = await startLocalServices({ dataFolder: temporaryFolder(), ...options });
  onTestFinished(() => services.close());
  return services;
}
