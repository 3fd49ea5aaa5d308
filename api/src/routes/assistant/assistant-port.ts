import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { TurnPort } from "../../stream/turn-stream.ts";
import type { Page, PageQuery } from "../cards/card-requests.ts";
import type { ModelChoice } from "../models/models-port.ts";
import type {
  AssistantMemory,
  ChatMessageView,
  ChatSessionView,
  DispatchView,
  InboundNote,
  TopicView,
  TurnFrame,
  FanoutPick,
  FanoutPlan,
} from "./chat-views.ts";

/** `data` is base64, here and in an image. */
export interface UploadedFile {
  name: string;
  mime?: string;
  data: string;
}

export interface ChatImage {
  mime: string;
  data: string;
}

/** A card of the workstation that a person takes along into a chat. */
export interface QuotedCard {
  kind: string;
  id: string;
  label: string;
  facts: { k: string; v: string }[];
}

export interface SaidInput {
  text?: string;
  cards?: QuotedCard[];
  files?: UploadedFile[];
  images?: ChatImage[];
}

export interface TurnInput extends SaidInput {
  session_id: string;
  /** Answers the last message again, in place of its answer. */
  regenerate?: boolean;
  /** The id of an earlier message of the person, to be answered. */
  target?: string;
  /** The id of a choice. Without it the brand's model answers. */
  model?: string;
  reasoning_effort?: string;
  web_search?: boolean;
  /** Answer from the company's facts. */
  knowledge?: boolean;
}

export interface PositionTarget {
  position_id: string;
  role_id?: string;
}

export interface ChatFacts {
  choices: ModelChoice[];
  default?: string;
  rate_base?: JsonObject;
  rate_note?: string;
  web_search: { available: boolean; reason?: string; max_searches: number };
  knowledge: { available: boolean };
}

export interface AssistantState {
  suggestions: { kind: "cards" | "position" | "dispatch" | "create_position"; text: string; href?: string }[];
  targets: { position_id: string; name: string; duties: { role_id: string; name: string }[] }[];
}

export type HandOff = { dispatch: DispatchView } | { reason: string };

/** The assistant of one brand. A chat or a memory of anybody but the actor is not found. */
export interface AssistantPort extends TurnPort<TurnInput, TurnFrame> {
  models(actor: Actor): ChatFacts;
  state(actor: Actor): Promise<AssistantState>;
  create(actor: Actor, input: { title?: string }): ChatSessionView;
  thread(actor: Actor): ChatSessionView;
  /** The one that was used last comes first. */
  list(actor: Actor, page: PageQuery): Promise<Page<ChatSessionView>>;
  session(actor: Actor, session_id: string): ChatSessionView;
  rename(actor: Actor, session_id: string, title: string): ChatSessionView;
  remove(actor: Actor, session_id: string): { deleted: true };
  /** The newest page first, and each page in the order in which it was said. */
  messages(actor: Actor, session_id: string, page: PageQuery): Promise<Page<ChatMessageView>>;
  image(actor: Actor, session_id: string, message_id: string, index: number): ChatImage;
  /** Paged as the messages are. */
  topics(actor: Actor, session_id: string, page: PageQuery): Page<TopicView>;
  /** Straight to a position, without the model. */
  handOff(actor: Actor, session_id: string, target: PositionTarget, said: SaidInput): Promise<HandOff>;
  inboundNotes(actor: Actor): InboundNote[];
  confirmFanout(
    actor: Actor,
    request: { session_id: string; batch_id: string; picks: FanoutPick[] },
  ): Promise<{ plan: FanoutPlan }>;
  undoFanoutNotes(actor: Actor, session_id: string, batch_id: string): Promise<{ summary: ChatMessageView }>;
  memories(actor: Actor, query?: string): AssistantMemory[];
  forget(actor: Actor, memory_id: string): Promise<{ deleted: boolean }>;
}
