import type { RunRequest } from "@plenvaro/contracts/runs";
import type { StubRun } from "./stub-run.ts";

/** Gives nothing for a run that it doesn't fit. Else the way to the answer. */
export type Branch = (request: RunRequest, text: string) => ((run: StubRun) => Promise<string>) | undefined;

/** A plan is made from the request alone, before anything is called. */
export function branch<Plan>(
  planFor: (request: RunRequest, text: string) => Plan | undefined,
  carryOut: (run: StubRun, plan: Plan) => Promise<string>,
): Branch {
  return (request, text) => {
    const plan = planFor(request, text);
    return plan === undefined ? undefined : (run) => carryOut(run, plan);
  };
}
