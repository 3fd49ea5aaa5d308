import type { CardContent } from "@plenvaro/contracts/cards";
import type { OutwardChecker } from "@plenvaro/txn";

export interface OutwardHookDeps {
  now(): string;
  isDraftCard(item: CardContent): boolean;
}

/** The word tables and the HTML parser load with the first draft, not with the server. */
export function createOutwardHook(deps: OutwardHookDeps): OutwardChecker {
  return {
    async check(input) {
      if (!deps.isDraftCard(input)) return undefined;
      const { checkOutwardPayload } = await import("./outward-check.ts");
      return checkOutwardPayload(input.payload, deps.now());
    },
    async recheck(item, edited_payload = item.payload) {
      const { checkOutwardPayload } = await import("./outward-check.ts");
      return checkOutwardPayload(edited_payload, deps.now(), item.payload);
    },
  };
}
