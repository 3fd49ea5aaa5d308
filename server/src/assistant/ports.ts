import type {
  AssistantPort,
  ChatImage,
  DispatchView,
  FanoutPlan,
  PositionTarget,
  ProgressReport,
  UploadedFile,
} from "@plenvaro/api";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { ToolResult } from "@plenvaro/contracts/runs";
import type { MemoryDistiller } from "@plenvaro/knowledge";
import type { ToolSpec } from "@plenvaro/model-gateway";
import type { Brand } from "../assembly/brand.ts";
import type { RateCard } from "../models/prices/rate-card.ts";
import type { Attachment, Dispatch, Message } from "./chat/records.ts";

/** What the assistant gets from other features. It works without any of them. */
export interface AssistantPorts {
  /** Without it a person has none. */
  positions: {
    mine(actor: Actor): Promise<Position[]>;
    open(actor: Actor, request: WorkRequest): Promise<{ matter_id: string; title: string; role_id?: string }>;
  };
  /** The one port that several features may fill. */
  tools: AssistantTool[];
  progress: {
    /** The reports whose keys are not in the dispatch's `reported`. */
    progressOf(actor: Actor, dispatch: Dispatch): Promise<{ key: string; text: string; report: ProgressReport }[]>;
  };
  fanout: {
    planMeeting(actor: Actor, input: MeetingPlanInput): Promise<FanoutPlan | undefined>;
    confirm: AssistantPort["confirmFanout"];
    /** Gives how many were undone. */
    undoNotes(actor: Actor, card_ids: string[]): Promise<number>;
  };
  inbound: { promptLines(actor: Actor): Promise<string[]> };
  knowledge: { facts(actor: Actor, question: string): Promise<{ text: string; source?: string }[]> };
  /** Without it a memory is kept as it was said. */
  distill: MemoryDistiller;
  web: {
    status(): { available: boolean; reason?: string };
    maxSearches?: number;
    search(actor: Actor, query: string, signal: AbortSignal): Promise<unknown>;
  };
  /** Without it only text files are read. */
  documents: { read(name: string, bytes: Buffer, mime?: string): Promise<Attachment> };
  cloud: { rateCard(): RateCard | undefined; rateBase(): JsonObject | undefined };
}

/** A feature's `assistant`. Each is called while the assistant installs, so it leaves `brand.use` to the port's methods. */
export type AssistantExtension = { [Name in keyof AssistantPorts]?: (brand: Brand) => AssistantPorts[Name] };

export type FilledPorts = Partial<AssistantPorts> & Pick<AssistantPorts, "tools">;

export interface Position {
  position_id: string;
  name: string;
  open_matters: number;
  /** It takes what no other position does. */
  general?: boolean;
  roles: { role_id: string; my_assignment_id?: string; quick_prompts?: { kind: string; label: { zh: string } }[] }[];
  /** The roles that the person holds in it. */
  duties: { role_id: string; name: string }[];
}

export interface WorkMedia {
  files?: UploadedFile[];
  images?: (ChatImage & { name: string })[];
}

export interface WorkRequest extends PositionTarget, WorkMedia {
  text: string;
}

export interface AssistantTool extends ToolSpec {
  run(call: AssistantToolCall): Promise<ToolResult & { dispatches?: DispatchView[]; fanout?: FanoutPlan }>;
}

export interface AssistantToolCall {
  actor: Actor;
  input: JsonObject;
  /** What the person said last. */
  prompt: Message;
  /** What they sent along with it. */
  media: WorkMedia;
  /** Where a plan that is made from it comes from. */
  source: FanoutPlan["source"];
  signal: AbortSignal;
}

export interface MeetingItem {
  kind: "task" | "note";
  text: string;
  position?: string;
  why?: string;
  due?: string;
  quote?: string;
  /** Reasons to hold it until the person confirms it. */
  flags?: string[];
}

export interface MeetingPlanInput {
  title: string;
  source: FanoutPlan["source"];
  summary?: string;
  drafts: MeetingItem[];
  followups?: JsonObject[];
}

export function portsOf(brand: Brand): FilledPorts {
  const ports: FilledPorts = { tools: [] };
  for (const { name, assistant = {} } of brand.server.features) {
    const { tools, ...others } = assistant;
    ports.tools.push(...(tools?.(brand) ?? []));
    for (const [port, fill] of Object.entries(others)) {
      if (port in ports) throw new Error(`"${name}" fills the assistant's port "${port}", as an earlier feature does.`);
      Object.assign(ports, { [port]: fill(brand) });
    }
  }
  return ports;
}
