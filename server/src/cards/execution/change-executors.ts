/*
 * Finds the feature that claims a change's kind, then lets that feature's executor read the
 * target's present state or apply the change. Both methods resolve the claim the same way. Without
 * a claim, the first answers from the change's own snapshot and the second hands over to the
 * fallback. A successful result from either road then passes through `readbackFor`.
 */
import type { ChangeRecord } from "@plenvaro/contracts";
import type { TxnOptions } from "@plenvaro/txn";
import type { Feature } from "../../assembly/feature.ts";
import type { ChangeKinds } from "../change-executor.ts";
import type { ExecutionBackend } from "./execution-fallback.ts";
import { withModule, type ExecutionHost } from "./feature-work.ts";
import { executorOf, readbackFor } from "./wiring.ts";

/**
 * When two features list the same kind, the later one wins. `claims` below is filled in the same
 * order, so both maps agree on the executor.
 */
export function changeKindsOf(features: readonly Feature[]): ChangeKinds {
  return new Map(features.flatMap(({ executors = {} }) => Object.entries(executors)));
}

/** Hands each change to the feature that claims its kind. */
export function joinExecutors(
  server: ExecutionHost,
  fallback: ExecutionBackend,
): Pick<TxnOptions, "applyChange" | "currentOf"> {
  const kinds = changeKindsOf(server.features);
  const claims = new Map(
    server.features.flatMap((feature) =>
      Object.entries(feature.executors ?? {}).map(([kind, executor]) => [kind, { feature, executor }] as const),
    ),
  );
  // A known kind is not enough: if its `covers` turns this change down, there is no claim and the
  // fallback gets it.
  const claimOf = (change: ChangeRecord) => executorOf(change, kinds) && claims.get(change.kind);

  return {
    async currentOf(change) {
      const claim = claimOf(change);
      if (claim) {
        const module = await server.brands.forWorkspace(change.workspace_id).use(claim.feature);
        return claim.executor.currentOf(module, change);
      }
      // Nobody can look at the target. It counts as unchanged, so that the card ends with the true reason.
      const { record_version, mandate_hash = "" } = change.execution_snapshot ?? {};
      return { record_version, mandate_hash };
    },

    async applyChange(change, options) {
      const claim = claimOf(change);
      const result = claim
        ? await withModule(server, change.workspace_id, claim.feature, (module) =>
            claim.executor.apply(module, change, options),
          )
        : await fallback.apply(change, options);
      // Failures pass through untouched, including the one that `withModule` returns when the
      // module can't be built.
      return result.status === "ok" ? { ...result, readback: readbackFor(change, result, kinds) } : result;
    },
  };
}
