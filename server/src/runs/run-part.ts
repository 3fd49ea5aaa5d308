import type { Actor, GateVerdict, JsonObject, JsonValue } from "@plenvaro/contracts";
import type {
  AgentRuntime,
  ContextItem,
  PromptSection,
  RunOperations,
  RunRequest,
  RunResult,
  RunTurn,
  StageIntent,
  ToolDefinition,
  ToolResult,
} from "@plenvaro/contracts/runs";
import type { RoleDefinition } from "@plenvaro/roles";
import type { Matter } from "@plenvaro/work";
import type { Server } from "../assembly/server.ts";
import type { HoldAnswer, HoldInput } from "./direct-ask/ports.ts";
import type { RunBlocked, SetupAnswer } from "./ending/blocked-run.ts";
import type { RunBrowser } from "./request/browser-grant.ts";
import type { RetryTracker } from "./request/retry-tail.ts";
import type { SupportRules } from "./request/support-rules.ts";
import type { SkillRegistry } from "./tools/read-skill.ts";
import type { WebSearch } from "./tools/web-search.ts";

type Awaitable<Value> = Value | Promise<Value>;

/**
 * What a feature adds to the runs of agents, as its member `runs`. The feature is installed when a run first asks it.
 * All features that have one of `SHARED_RUN_HOOKS` are asked, in their order. Any other member only one may have.
 */
export interface RunPart<Module> {
  /** Further sections of the prompt. When it fails, the run fails: it must not go without its rules. */
  sections?(module: Module, run: RunOpening): Awaitable<PromptSection[]>;
  /** Further context items. Outside text in them is the feature's to fence. */
  context?(module: Module, run: RunOpening): Awaitable<ContextItem[]>;
  /** The agent's words as people are to see them: without tags that were meant for the feature. */
  shownText?(module: Module, text: string): Awaitable<string>;
  /** After every run that had a request, before the matter's next run starts. A failure is only reported. */
  afterRun?(module: Module, end: RunEnd): unknown;

  /** Who the agent is. Without it: its role's name and description. */
  persona?(module: Module, run: RunOpening): Awaitable<PromptSection[]>;
  /** Without it: no vertical, and this computer's time zone. */
  brandProfile?(module: Module): Awaitable<{ vertical?: string; time_zone?: string }>;
  /** Asked for a conversation with somebody outside. Without it a draft has to name its recipients. */
  replyDefaults?(module: Module, run: RunOpening): ReplyDefaults | undefined;
  /** Without it no skill is listed or read. */
  skills?(module: Module): SkillRegistry;
  /** Without it there are none. */
  supportRules?(module: Module): SupportRules;
  /** Without it, or while no browser is set up, a run may not browse. */
  browser?(module: Module): RunBrowser | undefined;
  /** The online-document platforms that the brand is connected to. */
  docPlatforms?(module: Module): Awaitable<string[]>;
  /** Without it a run can't search the web. */
  webSearch?(module: Module): WebSearch;
  /** Without it no run gets a hint about an action that keeps failing. */
  retryTracker?(module: Module): RetryTracker;
  /** Turns the references of files that a draft names into what its card carries. Without it a reply carries none. */
  draftFiles?(
    module: Module,
    matter_id: string,
    refs: readonly JsonValue[],
  ): Promise<{ files: JsonObject[] } | { missing: string }>;
  /** Looks at a draft before it becomes a card. Without it every draft becomes one. */
  draftGuard?(module: Module, draft: GuardedDraft): Promise<DraftVerdict | undefined>;
  /** Asked before every change that a run stages. What it answers is the call's result, and nothing is staged. */
  changeGuard?(module: Module, change: StageIntent): Promise<ToolResult | undefined>;
  /** Raises the setup card of a blocked run. Without it the matter only gets a line. */
  onRunBlocked?(module: Module, blocked: RunBlocked): Promise<SetupAnswer>;
  /** The token under which the run reads the brand's connections. Nothing for a run that has no use for one. */
  connectToken?(module: Module, run: RunOpening): Awaitable<string | undefined>;
  /** Keeps a mail that was asked for in an undo window, which ends in `directAsk.held`. Without it holding is off. */
  holdCard?(module: Module, input: HoldInput): Promise<HoldAnswer | undefined>;
  /** What carries out one run. Without it: the direct runner. */
  agentRuntime?(module: Module, operations: RunOperations): Awaitable<AgentRuntime>;
}

export const SHARED_RUN_HOOKS: ReadonlySet<string> = new Set(["sections", "context", "shownText", "afterRun"]);

/** How one of a feature's `tools` is offered to runs. */
export interface ToolOffer {
  /** For a tool that the catalogue doesn't describe. */
  definition?: Omit<ToolDefinition, "name">;
  /** There is no default: a role that answers strangers' mail must not get a tool because somebody forgot to say. */
  isFor(role: RoleDefinition): boolean;
  /** For a tool that only some servers have. */
  isServed?(server: Server): boolean;
}

/** Whom a draft goes to, in which thread and under which subject, when it doesn't say. */
export interface ReplyDefaults {
  participants: string[];
  external_id: string;
  /** The sender's words. Under this name they reach the card, and no prompt. */
  reply_subject?: string;
}

/** A message that a run proposes, as its card would hold it. */
export interface GuardedDraft {
  matter_id: string;
  is_reply: boolean;
  thread_external_id?: string | undefined;
  channel: string;
  recipients: readonly string[];
  subject: string;
  body: string;
  files: readonly { name: string; mime: string; size: number }[];
  /** The last words of whom it answers. */
  inbound_text: string;
  /** What the brand's own records have told the run. */
  known_text: string;
  /** How often this run has got it back already. */
  rewrites: number;
}

export interface DraftSentBack {
  action: "rewrite";
  /** For the agent. */
  rewrite_instruction: string;
  note: string;
  /** The gates that the draft has passed. */
  gate_context: string[];
}

export type DraftVerdict =
  | DraftSentBack
  | {
      action: "propose";
      /** For the person who decides. */
      note: string;
      gate_context: string[];
      gate_verdict: GateVerdict;
    };

/** What is known of a run before its request is made. */
export interface RunOpening {
  run_id: string;
  matter: Matter;
  actor: Required<Actor>;
  role: RoleDefinition;
  brief: string;
  /** What started the run, with who said it. Briefs that waited in the queue are a turn each. */
  turns: RunTurn[];
}

export interface RunEnd {
  request: RunRequest;
  /** Its answers are as the model wrote them. */
  result: RunResult;
  /** What started the run and what steered it, with who said it. */
  turns: RunTurn[];
}
