import type { AutonomyLevel, Mandate, RiskClass } from "@plenvaro/contracts";
import type { Grant } from "@plenvaro/data";

/** A role (a duty, to users) as its document declares it, with the defaults filled in. */
export interface RoleDefinition {
  /** An area and a name: "common.owner". A copy adds "-custom" or "-custom-<n>", a split role's heir "@<major>". */
  id: string;
  /** major.minor.patch. An assignment records the version that it was granted at. */
  version: string;
  name: LocalizedText;
  /** One sentence of what the role does. */
  description: string;
  /** The business domain that it belongs to. */
  domain: string;
  status?: "planned";
  source?: "bundled" | "custom";
  persona?: Persona;
  scopes: Scope[];
  actions: RoleAction[];
  /** By action id. An action without an entry stays at "L1". */
  automation: Record<string, AutomationSpec>;
  thresholds: Record<string, number>;
  web_tools: ("web_search" | "web_fetch")[];
  /** The hosts that it may browse; a leading "*." stands for the subdomains. */
  browser_scope: string[];
  /** Present when the role acts through the browser extension. */
  browser_extension?: { uses: string[] };
  mode?: "browser";
  panels: string[];
  capabilities: string[];
  skills: RoleSkill[];
  grounding: Grounding[];
  quick_prompts: QuickPrompt[];
  task_examples: TaskExample[];
}

export interface LocalizedText {
  zh: string;
  en: string;
}

/** The standing text that tells an agent who it is and how it works. */
export type Persona = string | Partial<LocalizedText>;

/** The data of one domain that a holder may touch. */
export type Scope = Grant;
export type ScopeRange = Scope["range"];

export type RouteTo = "role_holder" | "scope_manager" | "owner";

/** Something that the role proposes: a staged change or an outbound draft. */
export interface RoleAction {
  id: string;
  description?: string;
  /** Exactly one of these two is present. */
  change_kind?: string;
  draft_channel?: string;
  /** What it acts on, where one action id serves several platforms. */
  target?: string;
  risk_class: RiskClass;
  mandate: Mandate;
  /** Who decides its cards. */
  route_to: RouteTo;
}

/** How far an action may be automated. */
export interface AutomationSpec {
  initial: AutonomyLevel;
  ceiling: AutonomyLevel;
  /** No track record lifts the action above its ceiling. */
  hard_ceiling: boolean;
  promotion: { adoption_rate_min: number };
}

export interface RoleSkill {
  name: string;
  min_version?: string;
  load: "always" | "on_demand";
}

/** A subject that the role answers for, and the words by which a question about it is recognised. */
export interface Grounding {
  name: string;
  intent_terms: string[];
  cue_terms: string[];
  /** The tool that reads the facts. */
  tool?: string;
}

/** A ready-made request that a person starts with one click. */
export interface QuickPrompt {
  id: string;
  kind: "ask" | "task" | "review";
  label: LocalizedText;
  prompt: string;
}

export interface TaskExample {
  id: string;
  title: LocalizedText;
  description: string;
}
