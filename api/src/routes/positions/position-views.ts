import type { LocalizedText, QuickPrompt, RouteResult } from "@plenvaro/roles";
import type { Matter } from "@plenvaro/work";

/** A position as one of its holders sees it. */
export interface HeldPosition {
  position_id: string;
  name: LocalizedText;
  icon?: string;
  /** It has no duty of its own, and works under its holder's membership. */
  general: boolean;
  roles: HeldDuty[];
}

export interface HeldDuty {
  /** That of the brand's copy, where the holder has one. */
  role_id: string;
  name: LocalizedText;
  description: string;
  quick_prompts: QuickPrompt[];
  /** Absent for a duty of the position that this holder doesn't have. */
  my_assignment_id?: string;
}

export interface MovedMatter {
  matter: Matter;
  run_id?: string;
}

export interface OpenedMatter extends MovedMatter {
  route: RouteResult;
  /** The card that asks which duty it is for. Nothing runs until that is decided. */
  card_id?: string;
}

export interface MatterPhase {
  group: "doing" | "stuck" | "done";
  stuck_reason?: string;
  result_ready?: true;
}

export interface BoardRow extends MatterPhase {
  matter: Matter;
  running: boolean;
  open_cards: number;
}

/** Unions over roles, in the order in which they were first met. */
interface Reach {
  capabilities: string[];
  panels: string[];
  domains: string[];
}

export interface PositionSummary extends Reach {
  position_id: string;
  name: string;
  persona_hint?: string;
  roles: string[];
  role_summaries: (Reach & { role_id: string; name: string; description: string })[];
}

export interface ScopeSummary extends Reach {
  scope_id: string;
  /** When the scope is a position. */
  label?: string;
  roles: string[];
  descriptions: string[];
}
