import type { StreamFn } from "@earendil-works/pi-agent-core";
import type { Api, Model } from "@earendil-works/pi-ai";
import type { ModelChoice } from "@kyr/agent-protocol/wire.ts";

/** A model that is ready to be asked. */
export interface UsableModel {
  choice: ModelChoice;
  model: Model<Api>;
  stream: StreamFn;
}

/** Finds the models that jobs run on. What can be used may change from one call to the next. */
export interface ModelSource {
  /**
   * The model that was asked for, else the default; throws a message that says what the person has
   * to do first.
   */
  resolve(wanted: Partial<ModelChoice>): Promise<UsableModel>;
}
