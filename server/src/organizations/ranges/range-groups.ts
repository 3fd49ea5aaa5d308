import { ApiError, type DuplicateAck, type NewRangeGroup, type RangeGroupView } from "@plenvaro/api";
import type { RangeGroup, RangeRef } from "@plenvaro/roles";
import type { Acting, OrgContext } from "../org-context.ts";

/** Named sets of shops and accounts, which an assignment can hold as a whole. People call one a 品牌. */
export interface RangeGroupOperations {
  /** Merged ones too. */
  rangeGroupViews(): RangeGroupView[];
  /** Doesn't look for duplicates. An acknowledgement goes into the log. */
  createRangeGroup(by: Acting, input: NewRangeGroup): RangeGroupView;
  updateRangeGroup(by: Acting, id: string, patch: Partial<Pick<RangeGroup, "name" | "members">>): RangeGroupView;
  deleteRangeGroup(by: Acting, id: string): void;
}

export function rangeGroupOperations({ brand, emit }: OrgContext): RangeGroupOperations {
  const { rangeGroups, productLines } = brand.server.roles;
  const viewOf = (group: RangeGroup) => ({ ...group, holders: rangeGroups.assignments(group.id).length });
  const about = ({ id, name, members }: RangeGroup) => ({ range_group_id: id, name, members: members.length });

  function requireGroup(id: string): RangeGroup {
    const group = rangeGroups.get(id);
    if (group?.workspace_id !== brand.id) throw new ApiError("not_found", `没有这个品牌：${id}`);
    return group;
  }

  /** A group's members become its holders' ranges, which may name no other brand's product line. */
  function requireOwnLines(members: readonly RangeRef[] = []): void {
    for (const { kind, id } of members) if (kind === "product_line") productLines.require(id, brand.id);
  }

  return {
    rangeGroupViews: () => rangeGroups.list(brand.id).map(viewOf),

    createRangeGroup(by, { name, members, duplicate_ack }) {
      requireOwnLines(members);
      const group = rangeGroups.create({ workspace_id: brand.id, name, members, created_by: by.person_id });
      emit(by, "range_group.created", { ...about(group), ...acknowledged(duplicate_ack) });
      return viewOf(group);
    },

    updateRangeGroup(by, id, { name, members }) {
      const before = requireGroup(id);
      requireOwnLines(members);
      const group = rangeGroups.update(id, { name, members });
      emit(by, "range_group.updated", { ...about(group), members_before: before.members.length });
      return viewOf(group);
    },

    deleteRangeGroup(by, id) {
      const { name } = requireGroup(id);
      rangeGroups.delete(id);
      emit(by, "range_group.deleted", { range_group_id: id, name });
    },
  };
}

/** What the event of a creation says about a duplicate that its creator knew of. */
export function acknowledged(ack: DuplicateAck | undefined): Record<string, string> {
  if (!ack) return {};
  return { duplicate_reason: ack.reason, ...(ack.similar_to && { duplicate_of: ack.similar_to }) };
}
