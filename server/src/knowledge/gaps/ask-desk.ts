/*
 * Shows people how the questions to colleagues stand, and lets them set a category or delete a
 * routing rule. A view joins the gap, its stored ask and the card of its answer. A new category
 * goes through the asker, which may send the question out again, while rules are read and written
 * back as one list.
 */
import { ApiError } from "@plenvaro/api";
import type { AsksPort, AskView } from "@plenvaro/api/routes/knowledge/asks";
import { isApprovedApproval } from "@plenvaro/contracts";
import type { KnowledgeGap } from "@plenvaro/knowledge";
import { askLine } from "./ask-words.ts";
import type { GapAsker } from "./asker.ts";
import type { GapAsk } from "./gap-asks.ts";
import type { GapContext } from "./gap-context.ts";
import { channelLabel } from "./routes/ask-rules.ts";

/** What a person sees of the questions to colleagues. Channels are shown by their labels, without anybody's number. */
export function createAskDesk({ brand, knowledge, asks }: GapContext, asker: GapAsker): AsksPort {
  const { intake, access } = knowledge;

  /** A gap that is closed has the last word on the state. */
  function viewOf(gap: KnowledgeGap): AskView {
    const { id: gap_id, question, status, created_at: updated_at, approval_item_id, waiting = [] } = gap;
    // A gap that has no ask yet is shown as `needs_route`. This stand-by ask is made for the view
    // and isn't stored.
    const stored: GapAsk = asks.get(gap_id) ?? { gap_id, question, state: "needs_route", attempts: [], updated_at };
    // An ask still stored as "blocked" shows as "answered" once its gap is answered. A gap closed
    // with another status shows as "skipped".
    const state = status === "open" ? stored.state : status === "answered" ? "answered" : "skipped";
    const card = brand.cards.get(approval_item_id ?? "");
    const isKnown = card !== undefined && (isApprovedApproval(card) || card.state === "applied");
    const line = askLine(
      { ...stored, state },
      { reddit: waiting.some(({ channel }) => channel === "reddit"), isKnown },
    );
    const { category, conversation_id } = stored;
    // Built field by field, so that the channel itself and other details of the attempt, such as
    // its row, stay out of the view.
    const attempts = stored.attempts.map(({ channel, state, error }) => ({
      channel: channelLabel(channel),
      state,
      error,
    }));
    return { gap_id, question, state, line, category, conversation_id, attempts, approval_item_id };
  }

  return {
    open: () => intake.gaps({ status: "open" }).map(viewOf),
    get: (gap_id) => viewOf(intake.requireGap(gap_id)),

    async setCategory(gap_id, category) {
      await asker.setCategory(intake.requireGap(gap_id), category);
      // Read again, because the change waits its turn in the asker and the gap may have been
      // closed by then.
      return viewOf(intake.requireGap(gap_id));
    },

    routes: () => ({
      items: asks.rules().map((rule) => ({ ...rule, channels: rule.channels.map(channelLabel) })),
      categories: asks.categories(),
    }),

    removeRoute(actor, id) {
      const rule = asks.rules().find((one) => one.id === id);
      if (!rule) throw new ApiError("not_found", `没有这条提问渠道：${id}`);
      if (rule.role_id !== actor.role_id && !access.isKeeper(actor)) {
        throw new ApiError("forbidden", "这条渠道只有用它的岗位，或者能改知识库的岗位才能删");
      }
      asks.setRules(asks.rules().filter((one) => one.id !== id));
    },
  };
}
