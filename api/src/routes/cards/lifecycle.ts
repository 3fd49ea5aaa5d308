import type { Actor } from "@plenvaro/contracts";
import type { SendState } from "@plenvaro/contracts/cards";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { cardRoutes, type CardCaller } from "./card-requests.ts";

type PortOf<Port> = (actor: Actor) => Promise<Port>;

export interface RevisionResult {
  outcome: "rewritten" | "handed_to_run" | "not_rewritten";
  /** A sentence for the person. */
  message: string;
  /** The card that holds the new draft. */
  approval_item_id?: string;
  /** How far the lesson reaches that the person's words taught. */
  scope?: "similar_cases" | "single_reply";
}

export interface RevisionPort {
  revise(caller: CardCaller, id: string, input: z.infer<typeof ReviseBody>): Promise<RevisionResult>;
  restage(caller: CardCaller, id: string, input: z.infer<typeof RestageBody>): Promise<RevisionResult>;
}

export interface CardTranslation {
  target_lang: "zh" | "en";
  source_lang: string;
  content_hash: string;
  revision: number;
  /** "co_generated": written together with the draft. "original": the card is in that language already. */
  source: "co_generated" | "cached_translate" | "original";
  updated_at: string;
  slots: Partial<Record<string, string>>;
}

export interface TranslationPort {
  translate(caller: CardCaller, id: string, target_lang: "zh" | "en"): Promise<CardTranslation & { cached: boolean }>;
}

export type SendActionRequest = z.infer<typeof SendActionBody>;
/** "confirm_sent": the person has seen that it arrived. "resend": they have seen that it didn't. */
export type SendAction = SendActionRequest["action"];

export interface SendProgress {
  /** "blocked": it waits, but its sender is on hold. */
  state: SendState | "blocked";
  attempts: number;
  channel?: string;
  reason?: string;
  link?: string;
  next_retry_at?: string;
  /** What a person may do about it now. */
  allow?: readonly SendAction[];
  updated_at: string;
}

export interface SendingPort {
  /** Nothing for a card that sends nothing, or is not approved. */
  progress(caller: CardCaller, id: string): Promise<SendProgress | undefined>;
  sendAction(caller: CardCaller, id: string, request: SendActionRequest): Promise<SendProgress | undefined>;
}

const HUMAN_ONLY = "卡片只能由本人处理";

const Feedback = z.string().trim().max(2_000);
const ReviseBody = z
  .object({
    feedback: Feedback.default(""),
    /** The draft before this one is wanted back. */
    revert: z.boolean().default(false),
    /** The revision of the card that the person was looking at. */
    version: z.number().int().optional(),
  })
  .refine(({ feedback, revert }) => revert || feedback !== "", { path: ["feedback"], message: "写上要怎么改" });
const RestageBody = z.object({ feedback: Feedback.optional() });
const TranslateBody = z.object({ target_lang: z.enum(["zh", "en"]) });
const SendActionBody = z.object({ action: z.enum(["resend", "confirm_sent", "cancel"]), note: Feedback.optional() });

export function revisionRoutes(portOf: PortOf<RevisionPort>): Route[] {
  const route = cardRoutes("approvals", portOf);
  const common = { method: "post", returns: "RevisionResult", humanOnly: HUMAN_ONLY } as const;
  return [
    route(
      {
        ...common,
        path: "/v1/approvals/:id/revise",
        operationId: "reviseApproval",
        summary: "让 AI 按我说的改稿，或者退回上一稿",
        body: ReviseBody,
      },
      async ({ port, caller, id, context }) => port.revise(caller, id, await body(context, ReviseBody)),
    ),
    route(
      {
        ...common,
        path: "/v1/approvals/:id/restage",
        operationId: "restageApproval",
        summary: "重新出一稿来审，过期或不要了的卡也行",
        body: RestageBody,
      },
      async ({ port, caller, id, context }) => port.restage(caller, id, await body(context, RestageBody)),
    ),
  ];
}

export function translationRoutes(portOf: PortOf<TranslationPort>): Route[] {
  return [
    cardRoutes("approvals", portOf)(
      {
        method: "post",
        path: "/v1/approvals/:id/translation",
        operationId: "translateApproval",
        summary: "一张卡的中文或英文译文",
        body: TranslateBody,
        returns: "CardTranslation & { cached }",
      },
      async ({ port, caller, id, context }) =>
        port.translate(caller, id, (await body(context, TranslateBody)).target_lang),
    ),
  ];
}

export function sendingRoutes(portOf: PortOf<SendingPort>): Route[] {
  const route = cardRoutes("approvals", portOf);
  const common = { path: "/v1/approvals/:id/send", returns: "{ progress? }" };
  return [
    route(
      { ...common, method: "get", operationId: "getSendProgress", summary: "批了的稿子发到哪一步了" },
      async ({ port, caller, id }) => ({ progress: await port.progress(caller, id) }),
    ),
    route(
      {
        ...common,
        method: "post",
        operationId: "actOnSend",
        summary: "没发成或者不确定的稿子：重发、确认已发出、不发了",
        body: SendActionBody,
        humanOnly: HUMAN_ONLY,
      },
      async ({ port, caller, id, context }) => ({
        progress: await port.sendAction(caller, id, await body(context, SendActionBody)),
      }),
    ),
  ];
}
