import type { Actor } from "../actor.ts";
import type { JsonObject, JsonValue } from "../json.ts";
import type { RecordRef } from "../record-ref.ts";

/** All that an agent runtime needs for one run. It is plain data, since it may travel to another process. */
export interface RunRequest {
  id: string;
  kind: string;
  workspace_id: string;
  matter_id?: string;
  actor: Required<Actor>;
  /** `context_tokens`: how long the prompt may grow before old tool results are cleared. */
  runtime: { model: { provider: string; model: string }; reasoning_effort?: string; context_tokens?: number };
  budget: RunBudget;
  tools: RunTools;
  persona: { sections: PromptSection[] };
  skills: RunSkill[];
  ontology_brief?: string;
  /**
   * Outside text in it is fenced already. The item of kind "thread" holds the text of this turn: a text, or a record
   * with `body` and, for a reply's defaults, `subject`, `participants` and `external_id`. An outsider's subject is
   * given as `reply_subject`, which the model doesn't read.
   */
  context: ContextItem[];
  /** The matter's conversation, oldest first. The last turn started the run. */
  turns: RunTurn[];
  /** The output tools that the run is offered. */
  expectations: { outputs: ("draft" | "staged_change" | "answer")[] };
  /** Cards of earlier turns are still open, so a reply may speak of a card that this run didn't make. */
  prior_cards?: boolean;
  /** Credits by tool name. */
  tool_prices?: Record<string, number>;
  browser?: BrowserGrant;
  web?: { tools: string[]; max_searches: number; max_fetches: number };
  vertical?: string;
}

export interface RunBudget {
  max_tokens: number;
  max_tool_calls: number;
  max_turns?: number;
}

export interface RunTools {
  allow: string[];
  /** "executor": whatever writes to the outside has to go through a card. */
  side_effect_policy: "executor" | "direct";
  /** How the features describe those of their tools that the catalogue doesn't know. */
  definitions?: ToolDefinition[];
  /** Allowed read tools that the run is made to call before it may answer. */
  grounding?: string[];
  connect_token?: string;
}

export interface ToolDefinition {
  name: string;
  description: string;
  input_schema: JsonObject;
}

export interface PromptSection {
  id: string;
  name: string;
  order: number;
  text: string;
  /** It changes from run to run, so it follows the context and leaves the cached start of the prompt alone. */
  tail?: boolean;
}

export interface RunSkill {
  name: string;
  min_version?: string;
  tier: string;
  load: string;
}

export interface ContextItem {
  id: string;
  kind: string;
  content: JsonValue;
  source_ref?: RecordRef | string;
  sensitivity?: string;
  bytes?: number;
}

/** Who said something is recorded from the events, never read from a text: a mail can imitate any text. */
export type RunTurn =
  | { by: "person"; person_id: string; text: string }
  | { by: "inbound" | "agent"; text: string }
  /** `resumes`: the server takes up the run before it again, after the person granted what that had stopped for. */
  | { by: "system"; text: string; resumes?: boolean };

export interface BrowserGrant {
  open: boolean;
}
