import { BaseSequencer, type TestSpecification } from "vitest/node";

/** Files whose tests take minutes. The last one to start would have the rest of the machine idle. */
const LONG = /\/(strain|gallery)\.app\.test\.ts$/;

/** Starts the longest tests of the whole app first, also on a machine that has no times of an earlier run. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ project, moduleId }: TestSpecification) =>
      project.name === "app" ? (LONG.test(moduleId) ? 1 : 2) : 0;
    return (await super.sort(files)).toSorted((one, other) => rank(one) - rank(other));
  }
}
