import type { JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { bareToolName, type ToolResult } from "@plenvaro/contracts/runs";
import { cutText } from "@plenvaro/contracts/text";
import { readCard } from "./commit.ts";
import { releaseHeld, undoHeld, type Release } from "./held-sends.ts";
import type { AskingRun, DirectAskDeps, HeldSend } from "./ports.ts";
import { inboundOfferIn } from "./reading/amounts.ts";
import { heldExecution, intentVerdict, needsFacts } from "./reading/intent.ts";
import { inboundTextsOf, type Conversation } from "./reading/turns.ts";
import { settle, type AskedCall } from "./settle.ts";
import type { Settlement } from "./settlement.ts";
import { verdictOf } from "./verdict.ts";
import { DRAFT_TOOL } from "./words/action-kinds.ts";
import { INBOUND_OFFER } from "./words/intent-rules.ts";

export interface HookCall {
  name: string;
  input?: JsonObject;
  run: AskingRun;
}

/**
 * The one place where a card is approved without a click: when the person for whom the run acts has said, in their own
 * words, to do the thing. Whatever is in doubt stays a card. Every hook answers nothing where it changes nothing.
 */
export interface DirectAsk {
  /** Blocks a tool that wasn't asked for, or one that was asked for without saying on which thing. */
  before(call: HookCall): ToolResult | undefined;
  /** Settles the cards that the call made. The outward retry has had its turn by now. */
  after(call: HookCall, result: ToolResult, card_ids: readonly string[]): Promise<ToolResult | undefined>;
  /** The same for a reply's card. Gives the text for the agent. */
  afterDraft(run: AskingRun, card_id: string, input: JsonObject): Promise<string | undefined>;
  /** For the mail service, when the undo window of a held mail ends or the person takes the mail back. */
  held: { release(row: HeldSend): Promise<Release>; undo(row: HeldSend): Promise<void> };
}

const LONGEST_QUOTED_CLAUSE = 60;

export function createDirectAsk(deps: DirectAskDeps): DirectAsk {
  const settleOrLeave = (call: AskedCall, ids: readonly string[]): Promise<Settlement | void> =>
    settle(deps, call, ids).catch((error: unknown) => deps.report(error));

  return {
    before({ name, input = {}, run: { request } }) {
      const tool = bareToolName(name);
      const intent = intentVerdict(request, tool, input, factsFor(request, tool, input));
      if (intent.gated) return heldExecution(intent.rule);
      const verdict = verdictOf(request, tool, input);
      return verdict.kind === "ask" ? notNamed(verdict.clause) : undefined;
    },

    async after({ name, input = {}, run }, result, card_ids) {
      if (result.status !== "ok") return undefined;
      // A tool's answer may come from outside, and name any card.
      const ids = card_ids.filter((id) => readCard(deps, id)?.evidence.run_id === run.request.id);
      if (ids.length === 0) return undefined;
      const tool = bareToolName(name);
      const verdict = verdictOf(run.request, tool, input);
      if (verdict.kind !== "direct") return undefined;
      const data = membersOf(result.data);
      const settlement = await settleOrLeave({ run, tool, verdict, data }, ids);
      return settlement ? { status: "ok", data: withSettlement(data, settlement) } : undefined;
    },

    async afterDraft(run, card_id, input) {
      const verdict = verdictOf(run.request, DRAFT_TOOL, input);
      if (verdict.kind !== "direct") return undefined;
      const settlement = await settleOrLeave({ run, tool: DRAFT_TOOL, verdict, data: {} }, [card_id]);
      return settlement ? settlement.message : undefined;
    },

    held: { release: (row) => releaseHeld(deps, row), undo: (row) => undoHeld(deps, row) },
  };
}

function factsFor(conversation: Conversation, tool: string, input: JsonObject): Map<string, boolean> {
  if (!needsFacts(conversation, tool)) return new Map();
  return new Map([[INBOUND_OFFER, inboundOfferIn(inboundTextsOf(conversation), input.budget)]]);
}

function notNamed(clause: string): ToolResult {
  return {
    status: "blocked",
    reason: `not_named：用户说要做，但没点名是哪一个（「${cutText(clause, LONGEST_QUOTED_CLAUSE)}」），这次什么都没做、没出卡。`,
    next: "在这段对话里直接问用户一句是哪一个（哪一条 / 哪一行 / 哪个商品 / 发到哪），他说了再调；不要出卡来问，也不要自己挑一个去做。",
  };
}

function withSettlement(data: JsonObject, settlement: Settlement): JsonObject {
  if (settlement.direct !== "kept") return { ...data, staged: false, ...settlement };
  const { withdrawn, confirm_needed, ...told } = settlement;
  const { approval_item_id: _withdrawnCard, ...withoutCard } = data;
  return {
    ...(withdrawn ? { ...withoutCard, staged: false } : data),
    ...told,
    ...(confirm_needed && { needs_in_chat_confirmation: true, ...confirm_needed }),
  };
}
