/*
 * Collects what a brand already has, both as objects to compare and as ranges to choose from.
 * `objectsOf` builds the list of one kind; `existingOrgObjects` returns it, and `checkDuplicate`
 * matches it against a candidate made from the query. `rangeOptions` goes its own way, through the
 * members' active assignments and the brand's product lines.
 */
import { brandNameOf, type OrgDuplicateHit, type OrgDuplicateQuery, type RangeOption } from "@plenvaro/api";
import {
  deriveStoreRanges,
  findOrgSimilar,
  normalizeExternalId,
  platformOfRange,
  type OrgObject,
  type OrgObjectKind,
} from "@plenvaro/catalog";
import { rangeKey } from "@plenvaro/roles";
import type { OrgContext } from "../org-context.ts";

/** What the brand has already, for whoever is about to create or hand out one more. */
export interface OrgObjectOperations {
  /** Without those that were merged into another. */
  existingOrgObjects(kind: OrgObjectKind): OrgObject[];
  /** Best first. */
  checkDuplicate(query: OrgDuplicateQuery): OrgDuplicateHit[];
  /** The ranges from which an assignment's can be chosen, the whole brand first. */
  rangeOptions(): RangeOption[];
}

export function orgObjectOperations({ brand, chart, rangeSources }: OrgContext): OrgObjectOperations {
  const { rangeGroups, productLines, assignments } = brand.server.roles;
  const liveGroups = () => rangeGroups.list(brand.id).filter(({ superseded_by }) => superseded_by === undefined);
  const liveLines = () => productLines.list(brand.id).filter(({ superseded_by }) => superseded_by === undefined);

  // These are functions, so each call reads the stores afresh and builds just the kind that was
  // asked for.
  const objectsOf: Record<OrgObjectKind, () => OrgObject[]> = {
    range_group: () =>
      liveGroups().map(({ id, name, members, created_by }) => {
        const holders = rangeGroups.assignments(id).length;
        return { kind: "range_group", id, name, members, holders, ...(created_by && { created_by }) };
      }),
    product_line: () =>
      liveLines().map(({ id, name, parent, rule, created_by }) => {
        const holders = productLines.assignments(id).length;
        return { kind: "product_line", id, name, parent, rule, holders, ...(created_by && { created_by }) };
      }),
    // Shops are gathered from where they are mentioned: assignments, live groups, live product
    // lines and joined stores. One that no assignment names directly has 0 holders.
    store_range() {
      const held = assignments.listByWorkspace(brand.id);
      const assignment_ranges = held.flatMap(({ ranges }) => ranges);
      const used = { assignment_ranges, range_groups: liveGroups(), product_lines: liveLines() };
      const rows = deriveStoreRanges({ ...used, extra: rangeSources.joinedStores?.(brand.id) ?? [] });
      return rows.map(({ range: { id }, name, platform, external_id }) => {
        // Counts assignments, not people. One that names the shop twice still counts once.
        const holders = held.filter(({ ranges }) => ranges.some((range) => range.id === id)).length;
        return { kind: "store_range", id, name, platform, external_id, holders };
      });
    },
  };

  return {
    existingOrgObjects: (kind) => objectsOf[kind](),

    checkDuplicate(query) {
      const hits = findOrgSimilar(candidateOf(query), objectsOf[query.kind](), { exclude_id: query.exclude_id });
      return hits.map((hit) => (hit.created_by ? { ...hit, created_by_name: chart.personName(hit.created_by) } : hit));
    },

    rangeOptions() {
      const name = brandNameOf(brand.server.identity.requireWorkspace(brand.id));
      const whole = { kind: "brand", id: brand.id, label: name ? `整个品牌（${name}）` : "整个品牌" };
      // A Map keeps the order of first insertion, so the whole brand stays first, and a range that
      // several people hold appears once.
      const options = new Map<string, RangeOption>([[rangeKey(whole), whole]]);
      const held = chart.memberIds().flatMap((person_id) => chart.activeAssignments(person_id));
      for (const range of held.flatMap(({ ranges }) => ranges)) {
        if (!options.has(rangeKey(range))) options.set(rangeKey(range), { ...range, label: range.id });
      }
      for (const { id, name: label } of productLines.list(brand.id)) {
        const option = { kind: "product_line", id, label };
        // A product line that somebody holds may be here already, labelled with its id. Setting it
        // again puts the line's name there and keeps its place in the list.
        options.set(rangeKey(option), option);
      }
      return [...options.values()];
    },
  };
}

function candidateOf(query: OrgDuplicateQuery): OrgObject {
  // The query comes last in the spread, so the fields it has replace these two.
  if (query.kind !== "store_range") return { id: "", name: "", ...query };
  // The id gives the platform only when the query names none. `id` has to be bound first, because
  // the default for `platform` uses it.
  const { kind, external_id: id, platform = platformOfRange({ id }) } = query;
  return { kind, id, name: id, platform, external_id: normalizeExternalId(platform, id) };
}
