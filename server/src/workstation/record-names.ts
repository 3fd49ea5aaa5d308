import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { LabelOf } from "@plenvaro/deck/cards";
import type { Brand } from "../assembly/brand.ts";
import { mayReadSource } from "./dashboard/source-rights.ts";

type NameOf = (id: string) => ReturnType<LabelOf>;

/**
 * Names the records that these cards refer to, as far as one of the assignments may read them. Only this brand is
 * asked: another's order with the same id is another order. A name that its feature fails to give is left out.
 */
export async function labelsFor(
  brand: Brand,
  assignment_ids: readonly string[],
  items: readonly ApprovalItem[],
): Promise<LabelOf> {
  const { server } = brand;
  const wanted = recordTypesOf(items);
  const byType = new Map<string, NameOf>();
  for (const feature of server.features) {
    for (const [type, names] of Object.entries(feature.dashboard?.labels ?? {})) {
      if (!wanted.has(type)) continue;
      const { source } = names;
      if (source !== undefined && !assignment_ids.some((id) => mayReadSource(server, id, source))) {
        byType.set(type, () => null);
        continue;
      }
      await brand.use(feature).then(
        (module) => byType.set(type, (id) => names.nameOf(module, id)),
        // A card can be decided without its names.
        (error: unknown) => server.report(`installing ${feature.name} for the names on cards`, error),
      );
    }
  }
  const failed = new Set<string>();
  return ({ type, id }) => {
    try {
      return byType.get(type)?.(id);
    } catch (error) {
      if (!failed.has(type)) server.report(`naming a record of the type ${type}`, error);
      failed.add(type);
      return undefined;
    }
  };
}

function recordTypesOf(items: readonly ApprovalItem[]): Set<unknown> {
  const types = new Set<unknown>();
  for (const { subject, payload, evidence } of items) {
    types.add(subject.object.type);
    for (const value of Object.values(membersOf(payload))) types.add(membersOf(value).type);
    for (const { type } of evidence.provenance.seen) types.add(type);
    if (evidence.citations?.length) types.add("fact_card");
  }
  return types;
}
