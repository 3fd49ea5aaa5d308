import type { ApprovalItem } from "@plenvaro/contracts";
import type { LabelOf } from "@plenvaro/deck/cards";
import type { Brand } from "../assembly/brand.ts";
import { changeReferenceOf } from "../cards/payload.ts";
import { mayReadSource } from "./dashboard/source-rights.ts";

type NameOf = (id: string) => ReturnType<LabelOf>;

/**
 * Names the records that these cards refer to, as far as one of the assignments may read them. Only this brand is
 * asked: another's order with the same id is another order.
 */
export async function labelsFor(
  brand: Brand,
  assignment_ids: readonly string[],
  items: readonly ApprovalItem[],
): Promise<LabelOf> {
  const { server } = brand;
  const wanted = new Set(items.flatMap(recordTypesOf));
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
  return ({ type, id }) => byType.get(type)?.(id);
}

function recordTypesOf(item: ApprovalItem): string[] {
  const { provenance, citations = [] } = item.evidence;
  const refs = [item.subject.object, changeReferenceOf(item)?.target, ...provenance.seen];
  return [...refs.flatMap((ref) => ref?.type ?? []), ...citations.map(() => "fact_card")];
}
