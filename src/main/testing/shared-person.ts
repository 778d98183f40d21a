import { fileURLToPath } from "node:url";
import { afterAll, onTestFinished } from "vitest";
import { type Person, sitDown, startPerson } from "./person.ts";
import type { AppEnvironment } from "./running-app.ts";

const STEERABLE_APP = fileURLToPath(import.meta.resolve("./steerable-app.ts"));

/** The person whose app the tests of this file share. */
let seated: Person | undefined;

afterAll(() => seated?.leave());

/**
 * Gives the running test a signed-in person with this folder, at an app that the tests of one file
 * share. Each finds it on the start screen, without jobs. A test may end or restart the app, too.
 * One that gives an environment gets an app of its own.
 */
export async function sitDownSignedIn(folder: string, env?: AppEnvironment): Promise<Person> {
  if (env) {
    const person = await sitDown(folder, env);
    await person.signIn();
    return person;
  }
  const person = seated ?? (await startPerson(folder, {}, STEERABLE_APP));
  onTestFinished(async ({ task }) => {
    seated = undefined;
    if (task.result?.state !== "fail" && (await person.clearDesk())) seated = person;
    else await person.leave();
  });
  if (seated) await person.takeFolder(folder);
  else await person.signIn();
  return person;
}
