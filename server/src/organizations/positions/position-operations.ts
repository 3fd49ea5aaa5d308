import { ApiError, type PositionView } from "@plenvaro/api";
import { OWNER_POSITION_ID, type PositionDuty } from "@plenvaro/roles";
import type { Position } from "../chart/position.ts";
import type { Acting, OrgContext } from "../org-context.ts";
import { forkPosition, positionIdOf, type Fork } from "./fork-position.ts";
import { positionViewOf } from "./position-view.ts";

export interface PositionInput {
  id?: string;
  name: string;
  name_en?: string;
  icon?: string;
  /** A duty is a default one unless it says otherwise. */
  roles: readonly { role_id: string; default?: boolean }[];
}

/** The id of a packaged position that has been forked means its fork. */
export interface PositionOperations {
  positionViews(): PositionView[];
  positionView(id: string): PositionView;
  createPosition(by: Acting, input: PositionInput): PositionView;
  /** Changing the duties of a packaged position other than the owner's forks it: the answer then has another id. */
  updatePosition(by: Acting, id: string, patch: Partial<Omit<PositionInput, "id">>): Promise<PositionView>;
  /** One that the brand made itself is given back as it is. */
  forkPosition(by: Acting, id: string, name?: string): Promise<Fork>;
  /** Refused while somebody holds it. */
  deletePosition(by: Acting, id: string): void;
  /** Null clears it, and `reason` then says why in the log. */
  setPositionSupervisor(by: Acting, id: string, input: { person_id: string | null; reason?: string }): PositionView;
}

export function positionOperations(context: OrgContext): PositionOperations {
  const { brand, chart, store, emit } = context;
  const positionView = (id: string) => positionViewOf(chart, chart.requirePosition(id));

  return {
    positionViews: () => chart.positions().map((position) => positionViewOf(chart, position)),
    positionView,

    createPosition(by, { name, name_en = name, icon, roles, id = positionIdOf({ name, at: brand.clock.now() }) }) {
      if (chart.positionOf(id)) throw new ApiError("conflict", `岗位 ${id} 已经有了`);
      store.putPosition({
        id,
        version: "1.0.0",
        name: { zh: name, en: name_en },
        roles: dutiesOf(roles),
        source: "custom",
        ...(icon && { icon }),
      });
      emit(by, "position.created", { position_id: id });
      return positionView(id);
    },

    async updatePosition(by, id, { name, name_en, icon, roles }) {
      const stored = chart.requirePosition(id);
      const duties = roles && dutiesOf(roles);
      const forks = duties && id !== OWNER_POSITION_ID && !hasDuties(stored, duties);
      // The fork is stored at once. Waiting here for what follows it would write over a change made meanwhile.
      const forking = forks ? forkPosition(context, by, stored, name) : undefined;
      const position = chart.requirePosition(id);
      store.putPosition({
        ...position,
        name: { zh: name ?? position.name.zh, en: name_en ?? position.name.en },
        ...(duties && { roles: duties }),
        ...(icon && { icon }),
      });
      emit(by, "position.updated", { position_id: position.id });
      await forking;
      return positionView(position.id);
    },

    forkPosition: async (by, id, name) => forkPosition(context, by, chart.requirePosition(id), name),

    deletePosition(by, id) {
      const position = chart.requirePosition(id);
      const names = chart.holdersOf(position).map(({ name }) => name);
      if (names.length > 0) {
        throw new ApiError(
          "conflict",
          `还有 ${names.length} 位同事在做这个岗位（${names.join("、")}）。先把他们的分配撤掉再删。`,
        );
      }
      store.deletePosition(position.id);
      emit(by, "position.deleted", { position_id: position.id });
    },

    setPositionSupervisor(by, id, { person_id, reason = "manual" }) {
      const { supervisor_person_id: previous, ...position } = chart.requirePosition(id);
      const position_id = position.id;
      if (person_id === null) {
        store.putPosition(position);
        if (previous !== undefined) emit(by, "position.supervisor_cleared", { position_id, previous, reason });
        return positionView(position_id);
      }
      if (!chart.memberIds().includes(person_id)) throw new ApiError("invalid_input", "上级得是工作区里还在的人");
      store.putPosition({ ...position, supervisor_person_id: person_id });
      if (previous !== person_id) {
        emit(by, "position.supervisor_set", { position_id, supervisor: person_id, ...(previous && { previous }) });
      }
      return positionView(position_id);
    },
  };
}

function dutiesOf(roles: PositionInput["roles"]): PositionDuty[] {
  return roles.map((duty) => ({ role: duty.role_id, default: duty.default ?? true }));
}

function hasDuties({ roles }: Position, duties: readonly PositionDuty[]): boolean {
  const keyOf = (list: readonly PositionDuty[]) =>
    JSON.stringify(list.map((duty) => [duty.role, duty.default === true]));
  return keyOf(roles) === keyOf(duties);
}
