import type { AutonomyLevel, Mandate } from "@plenvaro/contracts";
import type { Assignment, ProductLine, RangeGroup, RangeRef, RoleDefinition } from "@plenvaro/roles";

export interface PositionView {
  id: string;
  name: string;
  name_en: string;
  source: string;
  icon?: string;
  /** The packaged position whose place it has taken. */
  from_template?: string;
  /** A duty whose role the brand doesn't have is named by its id. */
  roles: { role_id: string; name: string; default: boolean }[];
  supervisor?: { person_id: string; name: string };
  holders: HolderView[];
}

export interface HolderView {
  person_id: string;
  name: string;
  /** Both are of the holder's assignments that belong to the position. */
  ranges: RangeRef[];
  role_ids: string[];
}

export interface AssignmentView extends Omit<Assignment, "automation_state"> {
  person_name: string;
  role_name: string;
  /** Where it was placed. */
  position_id?: string;
  /** The role has a new major version, which an owner has yet to confirm for this holder. */
  needs_reconfirm?: { from: string; to: string };
}

export interface RoleDetailView extends RoleDefinition {
  /** A copy that this brand made. */
  custom: boolean;
  /** How many people hold it in this brand. */
  holders: number;
}

/** How far one action of one assignment is automated. */
export interface AutomationView {
  action_id: string;
  risk_class: string;
  mandate: Mandate;
  level: AutonomyLevel;
  ceiling: AutonomyLevel;
  adoption: { accepted: number; edited: number; rejected: number };
  /** Present when the track record would carry a promotion. */
  suggestion?: { from: AutonomyLevel; to: AutonomyLevel; samples: number; lower_bound: number; reason: string };
}

export interface RangeGroupView extends RangeGroup {
  /** How many assignments carry it. */
  holders: number;
}

export interface ProductLineView extends ProductLine {
  /** The rule in words. */
  rule_text: string;
  holders: number;
}

export interface RangeOption extends RangeRef {
  label: string;
}
