import type { ApprovalItem } from "@plenvaro/contracts";
import { projectCard, type LabelOf } from "@plenvaro/deck/cards";

/** The names that showing the card would ask for, by "type:id". Null stands for a record that is withheld. */
export function collectEntityLabels(item: ApprovalItem, resolve: LabelOf): Record<string, string | null> | undefined {
  const labels = new Map<string, string | null>();
  projectCard(item, {
    now: item.created_at,
    position_id: "",
    label(ref) {
      const name = resolve(ref);
      if (name !== undefined) labels.set(`${ref.type}:${ref.id}`, name);
      return name;
    },
  });
  return labels.size > 0 ? Object.fromEntries(labels) : undefined;
}
