import { withChatLive, type ChatLiveState, type DeckCard } from "@plenvaro/deck/cards";
import type { Brand } from "../../assembly/brand.ts";
import type { WorkstationSlots } from "../slots.ts";

/** One conversation of the site chat, as it is now. */
export interface WaitingChat extends Omit<ChatLiveState, "page"> {
  session_id: string;
  page?: { type: string; title?: string; product_title?: string };
}

export interface ChatPort {
  waiting(session_ids: string[]): Promise<WaitingChat[]>;
}

/** One query for all cards. When it fails they stay as they are: a draft can be decided without the live state. */
export async function withLiveChats(brand: Brand, { chat }: WorkstationSlots, cards: DeckCard[]): Promise<DeckCard[]> {
  const ids = new Set(cards.flatMap((card) => card.chat?.session_id ?? []));
  if (!chat || ids.size === 0) return cards;
  try {
    const rows = await (await chat(brand)).waiting([...ids]);
    const live = new Map(rows.map((row) => [row.session_id, chatLiveOf(row)]));
    return cards.map((card) => withChatLive(card, card.chat && live.get(card.chat.session_id)));
  } catch (error) {
    brand.server.report("reading the live state of site chats", error);
    return cards;
  }
}

function chatLiveOf({ page, ...row }: WaitingChat): ChatLiveState {
  return { ...row, page: page && { type: page.type, title: page.product_title ?? page.title } };
}
