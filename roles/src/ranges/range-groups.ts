/*
 * Manages named groups of ranges and keeps the assignments that hold them in step. An assignment
 * stores the ids of its groups as well as the ranges they expand to, so a change of members has to
 * be worked into each holder. Update stores the group, recomputes the holders in the same
 * transaction and then reports the changed ones through the callbacks.
 */
import type { Clock, Store } from "@plenvaro/core";
import type { AssignmentRecords } from "../assignments/assignment-records.ts";
import type { Assignment } from "../assignments/assignment.ts";
import {
  createRangeRecords,
  type NamedRangeInput,
  type RangeGroup,
  type SharedRangeOperations,
} from "./range-records.ts";
import { distinctRanges, rangesWithout, type RangeRef } from "./range.ts";

export type RangeGroupInput = NamedRangeInput & { members?: readonly RangeRef[] };
export type RangeGroupPatch = Partial<Pick<RangeGroupInput, "name" | "members" | "origin">>;

export interface RangeGroups extends SharedRangeOperations<RangeGroup> {
  create(input: RangeGroupInput): RangeGroup;
  /** New members reach the holders at once. */
  update(id: string, patch: RangeGroupPatch): RangeGroup;
  /** Another brand's is not found. */
  require(id: string, workspace_id: string): RangeGroup;
}

/** An assignment's ranges have changed because a group's members have. */
export interface RangeExpansion extends Pick<Assignment, "person_id" | "workspace_id" | "role_id" | "ranges"> {
  assignment_id: string;
  range_group: string;
  range_group_name: string;
  added: RangeRef[];
  removed: RangeRef[];
}

export interface RangeGroupsOptions {
  store: Store;
  clock: Clock;
  assignments: AssignmentRecords;
  onStored: (assignment: Assignment) => void;
  onExpanded?: (expansion: RangeExpansion) => void;
}

const WORDING = { noun: "品牌（范围组）", nameless: "品牌要有名字", missing: "没有这个品牌（范围组）" };

export function createRangeGroups({
  store,
  clock,
  assignments,
  onStored,
  onExpanded,
}: RangeGroupsOptions): RangeGroups {
  const holdersOf = ({ id, workspace_id }: RangeGroup) =>
    assignments.list({ workspace_id }).filter(({ range_groups }) => range_groups?.includes(id));
  const groups = createRangeRecords({
    store,
    clock,
    table: "range_groups",
    idPrefix: "rg",
    wording: WORDING,
    holdersOf,
  });

  /** A range carries no record of where it came from: one that leaves the group goes even if it was held by itself. */
  function recomputeHolders(group: RangeGroup, previous: readonly RangeRef[]) {
    // Only what left the group is taken from a holder, as its other ranges may be its own.
    const gone = rangesWithout(previous, group.members);
    return holdersOf(group).flatMap((holder) => {
      // When a group goes from A, B to B, C, a holder with A, B and X loses A, keeps B and X, and
      // gains C. A stays if another of the holder's groups still has it, since the expansion
      // brings it back.
      const ranges = expandRanges(rangesWithout(holder.ranges, gone), holder.range_groups, groups.shared);
      const added = rangesWithout(ranges, holder.ranges);
      const removed = rangesWithout(holder.ranges, ranges);
      // A holder that comes out the same, for instance because it already had the new member, is
      // neither written nor reported.
      if (added.length === 0 && removed.length === 0) return [];
      const assignment = { ...holder, ranges };
      assignments.put(assignment);
      return { assignment, added, removed };
    });
  }

  return {
    ...groups.shared,
    require: groups.found,
    create: (input) => groups.put({ ...groups.begun(input), members: distinctRanges(input.members ?? []) }),

    update(id, patch) {
      const before = groups.editable(id);
      const group = { ...groups.edited(before, patch), members: distinctRanges(patch.members ?? before.members) };
      const changes = store.transaction(() => {
        // Has to come before the recomputation, which reads the members back through get and would
        // otherwise expand the old ones.
        groups.put(group);
        // A patch without members, such as a change of name, leaves the holders alone.
        return patch.members ? recomputeHolders(group, before.members) : [];
      });
      // Runs after the transaction has returned, so a failure inside it triggers no callback. For
      // each holder, onStored comes before onExpanded.
      for (const { assignment, added, removed } of changes) {
        const { id: assignment_id, person_id, workspace_id, role_id, ranges } = assignment;
        const cause = { range_group: id, range_group_name: group.name };
        onStored(assignment);
        onExpanded?.({ assignment_id, person_id, workspace_id, role_id, ...cause, added, removed, ranges });
      }
      return group;
    },
  };
}

/** Own ranges, then the members of each group. */
export function expandRanges(
  own: readonly RangeRef[],
  group_ids: readonly string[] | undefined,
  groups: Pick<RangeGroups, "get">,
): RangeRef[] {
  // A group id that get doesn't find adds nothing, and a range that comes from several places is
  // listed once.
  return distinctRanges([...own, ...(group_ids ?? []).flatMap((id) => groups.get(id)?.members ?? [])]);
}
