import type { TxnOptions } from "@plenvaro/txn";
import type { ChangeKinds } from "../change-executor.ts";
import { actsOutside } from "./wiring.ts";

type Ways = Pick<TxnOptions, "deliver" | "applyChange">;

/** In a demo the outside is made of stand-ins, so no success there may read as a real one, whoever reports it. */
export function markDemo({ deliver, applyChange }: Ways, kinds: ChangeKinds): Ways {
  return {
    async deliver(item, options) {
      const result = await deliver(item, options);
      return result.status === "ok" ? { ...result, readback: "demo" } : result;
    },
    async applyChange(change, options) {
      const result = await applyChange(change, options);
      return result.status === "ok" && actsOutside(change, kinds) ? { ...result, readback: "demo" } : result;
    },
  };
}
