/*
 * Answers the agent's calls to the card tools for one person. A call first passes a gate that asks
 * whether the person spoke in this turn, then goes through the shared executor to tools built once
 * per caller. Listing reads cards and cuts them down to rows; the other two look up the card,
 * check the person's rights to it and hand it to the reviser, whose outcome becomes an ok or a
 * blocked result.
 */
import type { RevisionResult } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { cardExpiryText, textOf } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { cutCharacters } from "@plenvaro/contracts/text";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { deciderIsLegitimate } from "@plenvaro/txn";
import type { Brand } from "../../assembly/brand.ts";
import { zoneOf } from "../../assembly/brand-zone.ts";
import { humanTurnIn, inboundTextsOf } from "../../runs/index.ts";
import { cards } from "../feature.ts";
import { actingFor, createCardToolExecutor, pastCardsOf, queueOf, type CardTools } from "../index.ts";
import type { CardReviser } from "./reviser.ts";

const MOST_ROWS = 20;
/** Past cards are sifted by role only once they are read. */
const PAST_CARDS_READ = 100;
const EXCERPT_CHARACTERS = 200;

/** A stranger's mail must neither read a person's other cards nor have one of them changed. */
export function createCardToolCaller(brand: Brand, reviser: CardReviser): (call: ToolCall) => Promise<ToolResult> {
  const tools = createCardTools(brand, reviser);
  const execute = createCardToolExecutor(() => tools);
  return async (call) => {
    const { name, request } = call;
    // Listing may run without a human turn, as long as no inbound text is in the request.
    // Rewriting and restaging need the human turn in every case.
    const isPlainRead = name === "list_my_cards" && inboundTextsOf(request).length === 0;
    if (isPlainRead || humanTurnIn(request) !== undefined) return execute(call);
    return { status: "blocked", reason: "这一轮不是用户本人开的口，不动他的卡。" };
  };
}

function createCardTools(brand: Brand, reviser: CardReviser): CardTools {
  const { txn } = brand.server.shared(cards);

  function list(person_id: string, role_id: string | undefined, input: JsonObject): ToolResult {
    const whose = { workspace_id: brand.id, person_id };
    const query = textOf(input.query)?.trim() || undefined;
    const { items, next_cursor } =
      input.past === true
        ? pastCardsOf(txn, whose, { query, limit: PAST_CARDS_READ }, zoneOf(brand))
        : queueOf(txn, whose, { role_id, limit: MOST_ROWS });
    const own = items.filter((card) => isOfRole(card, role_id));
    const rows = own.slice(0, MOST_ROWS).map((card) => rowOf(card, brand.clock.now()));
    // Either count can mean more. If 100 past cards are read and 30 are of this role, 20 go out
    // and the second test reports the rest; a cursor alone says only that unread cards exist,
    // perhaps of other roles.
    return { status: "ok", data: { cards: rows, has_more: next_cursor !== undefined || own.length > MOST_ROWS } };
  }

  return {
    async runCardTool(person_id, name, input, options) {
      // For the owner the role becomes undefined, which `isOfRole` takes as a match for every
      // card.
      const role_id = options.role_id === OWNER_ROLE_ID ? undefined : options.role_id;
      if (name === "list_my_cards") return list(person_id, role_id, input);
      const item = brand.cards.get(textOf(input.card_id) ?? "");
      const actor = actingFor(brand, person_id, item?.role_id);
      // A missing card, another role's card and one this person may not decide get the same
      // answer, so the reply doesn't tell them apart.
      if (!item || !actor || !isOfRole(item, role_id) || !deciderIsLegitimate(item, person_id)) {
        return { status: "error", reason: "not_found：用户没有这张卡。先用 list_my_cards 查。" };
      }
      // The words are the agent's, so nothing is kept of them as the person's teaching.
      const request = { item, actor, auto: true };
      const text = textOf(input.feedback)?.trim();
      // Restaging comes before the test for empty feedback, since a card may be proposed again
      // without any wish for changes.
      if (name === "restage_card") return resultOf(reviser.restage({ ...request, feedback: text }));
      if (!text) return { status: "error", reason: "invalid_input：feedback 要写上怎么改。" };
      return resultOf(reviser.revise({ ...request, text }));
    },
  };
}

function isOfRole(card: ApprovalItem, role_id: string | undefined): boolean {
  return role_id === undefined || card.role_id === role_id;
}

/** Never the card itself: that holds its decision tokens. */
function rowOf({ id: card_id, kind, state, title, summary, created_at, expires_at }: ApprovalItem, now: string) {
  // Without an expiry date this is NaN, which fails the `> 0` test below just as a past date does,
  // and `expires_in` is left out. A card with 36 hours left gives 1.5.
  const daysLeft = (Date.parse(expires_at ?? "") - Date.parse(now)) / DAY_MS;
  const excerpt = cutCharacters(summary, EXCERPT_CHARACTERS);
  return {
    card_id,
    kind,
    state,
    title,
    summary: excerpt,
    created_at,
    ...(daysLeft > 0 && { expires_in: cardExpiryText(daysLeft) }),
  };
}

async function resultOf(revising: Promise<RevisionResult | undefined>): Promise<ToolResult> {
  const result = await revising;
  // No result at all is blocked as well, with the general sentence in place of a message.
  if (result && result.outcome !== "not_rewritten") return { status: "ok", data: result };
  return { status: "blocked", reason: result?.message ?? "这一类卡没法改稿，卡没动。" };
}
