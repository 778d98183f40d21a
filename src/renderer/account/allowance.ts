import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { agents } from "../shared/jobs.ts";
import { watch } from "../shared/store.ts";

/**
 * Has the plan's allowance read anew each time an agent ends a turn, which may have spent some of it.
 * The new status arrives as an event. Returns the function that stops it.
 */
export function followAllowance(): () => void {
  let working = 0;
  return watch(agents, (list) => {
    const before = working;
    working = list.filter(({ state }) => state === "working").length;
    if (working < before) desktop().getAuthStatus().catch(reportAs("getAuthStatus"));
  });
}
