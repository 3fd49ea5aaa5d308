import type { ActionMeta } from "@plenvaro/connect-adapter";

const NAME_MEMBERS = ["name", "shopName", "myshopifyDomain", "displayName"];
const DEEPEST = 4;

/** The read with which a connection is tried: the first that fits a hint, in the order of the hints. */
export function pickSmokeAction(actions: readonly ActionMeta[], hints: readonly string[]): ActionMeta | undefined {
  const usable = actions.filter(
    ({ side_effect, input_schema: { required }, execution }) =>
      side_effect === "read" &&
      !(Array.isArray(required) && required.length > 0) &&
      execution.locally_executable &&
      !execution.catalog_only,
  );
  const hinted = hints.map((hint) => usable.find(({ id }) => id.toLowerCase().includes(hint)));
  return hinted.find((action) => action !== undefined) ?? usable[0];
}

/** The first name in an answer, whatever its form. */
export function shopNameOf(result: unknown): string | undefined {
  const seen = new Set<unknown>();
  const search = (value: unknown, depth: number): string | undefined => {
    if (depth > DEEPEST || typeof value !== "object" || value === null || seen.has(value)) return undefined;
    seen.add(value);
    const members = new Map(Object.entries(value));
    const own = NAME_MEMBERS.map((name) => members.get(name)).find(
      (name) => typeof name === "string" && name.trim() !== "",
    );
    if (typeof own === "string") return own;
    for (const member of members.values()) {
      const found = search(member, depth + 1);
      if (found !== undefined) return found;
    }
    return undefined;
  };
  return search(result, 0);
}
