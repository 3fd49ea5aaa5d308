/*
 * Builds the chat block of a card in two steps. `chatOf` makes it from the stored payload, with at
 * most one turn, the visitor's words. `withChatLive` later lays the current state of the session
 * over it and returns a new card, leaving the one it was given unchanged. Without a chat block or
 * a live state, the same card comes back.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { type Fields, firstText } from "../fields.ts";

const LIVE_TURNS = 3;

export interface ChatTurn {
  who: string;
  text: string;
}

export interface ChatProduct {
  title: string;
  price?: string;
  available?: boolean;
}

/** The site chat that a card answers. */
export interface ChatBlock {
  session_id: string;
  turns: ChatTurn[];
  product?: ChatProduct;
  /** Why no answer left by itself: "money", "assist", or what held the automatic answer back. */
  held?: string;
  online?: boolean;
  waiting_since?: string;
  deadline_at?: string;
  page?: { type: string; title?: string };
  has_email?: boolean;
}

/** What the chat service knows of a session right now. */
export interface ChatLiveState {
  online: boolean;
  turns?: ChatTurn[];
  /** When the visitor asked for a person. */
  requested_at?: string;
  deadline_at?: string;
  page?: { type: string; title?: string };
  product?: ChatProduct;
  has_email?: boolean;
}

/**
 * Only an outbound draft on the "chat" channel with a session to point to gets a block. The
 * payload's own session id goes before the subject's conversation.
 */
export function chatOf({ kind, subject }: ApprovalItem, payload: Fields): ChatBlock | undefined {
  if (kind !== "outbound_draft" || payload.channel !== "chat") return undefined;
  const session_id = firstText(payload.session_id, subject.conversation_id);
  if (session_id === undefined) return undefined;
  const text = textOf(payload.visitor_said);
  // Words of nothing but white space make no turn; other text is kept untrimmed.
  const turns = text.trim() === "" ? [] : [{ who: "visitor", text }];
  const [product, held] = [productOf(payload), heldReasonOf(payload)];
  return { session_id, turns, ...(product && { product }), ...(held && { held }) };
}

function heldReasonOf(payload: Fields): string | undefined {
  // The order is a ranking: money outranks a stated reason, and "assist" is used only when no
  // reason is stated.
  if (payload.money_touch === true) return "money";
  return firstText(recordOf(payload.auto_answer).held) ?? (payload.plan_action === "assist" ? "assist" : undefined);
}

function productOf(payload: Fields): ChatProduct | undefined {
  // Only the first card counts. If it has no title there is no product, even if a later card has
  // one.
  const { title, price, available } = recordsOf(payload.cards)[0] ?? {};
  if (typeof title !== "string" || title === "") return undefined;
  return { title, ...(typeof price === "string" && { price }), ...(typeof available === "boolean" && { available }) };
}

export function withChatLive<Card extends { chat?: ChatBlock; detail: { created_at: string } }>(
  card: Card,
  live: ChatLiveState | undefined,
): Card {
  if (!card.chat || !live) return card;
  // The product from the payload wins, and the live one only fills a gap. Turns work the other
  // way: live turns replace the stored one unless they are missing or empty.
  const { session_id, turns, held, product = live.product } = card.chat;
  // Without a request time the wait counts from the card's creation, and it is shown only while
  // the visitor is online.
  const { online, requested_at = card.detail.created_at, deadline_at, page, has_email } = live;
  const chat: ChatBlock = {
    session_id,
    online,
    turns: live.turns?.length ? live.turns.slice(-LIVE_TURNS) : turns,
    ...(held && { held }),
    ...(product && { product }),
    ...(online && { waiting_since: requested_at }),
    ...(deadline_at && { deadline_at }),
    ...(page && { page }),
    ...(has_email && { has_email }),
  };
  return { ...card, chat };
}
