/*
 * Reads a shop through the connector runtime for one assignment. Opening a reader asks which
 * actions are on offer; each `read` then runs under the assignment's token and turns errors into a
 * result with `ok: false`.
 */
import { type Connect, withServiceNamespaces } from "@plenvaro/connect-adapter";
import { recordOf } from "@plenvaro/contracts/lenient";
import type { OpenStoreReader } from "../../onboarding/store-markets/store-read.ts";
import type { RoleTokenCache } from "../role-tokens.ts";
import { explainReadError } from "./explain-read-error.ts";

/** Opens reads on one connection of a shop, or on the brand's default one. */
export function openStoreReader(connect: Connect, tokens: RoleTokenCache, connection?: string): OpenStoreReader {
  return async (names, { assignment_id, what, scopes }) => {
    const { shopify } = withServiceNamespaces(connect);
    // A failed listing counts as an empty one: `usable` is then false, but opening the reader
    // still succeeds.
    const offered = await connect.actions("shopify").catch(() => []);
    return {
      usable: names.some((name) => offered.some(({ id }) => id === `shopify.${name}`)),
      async read(name, input) {
        try {
          const read = shopify?.[name];
          if (!read) throw new Error(`unknown read: ${name}`);
          const call = (token: string) => read({ ...input }, { token, connection });
          const { data } = await tokens.withToken(assignment_id, "role-read", call);
          // An answer wrapped once more is unwrapped: `{ data: { a: 1 } }` gives `{ a: 1 }`, while
          // `{ a: 1 }` stays as it is.
          return { ok: true, data: recordOf(data).data ?? data };
        } catch (error) {
          return { ok: false, ...explainReadError(error, what[name] ?? name, scopes[name]) };
        }
      },
    };
  };
}
