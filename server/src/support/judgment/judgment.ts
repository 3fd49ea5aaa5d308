import type { MessageRecord } from "@plenvaro/channels/messages";
import { type AutonomyVerdict, evaluateAutonomyGates } from "@plenvaro/support-core/gates";
import { boundaryTriggered, getVerticalPack, type SupportBoundary } from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import { knowledge } from "../../knowledge/feature.ts";
import { questionOf } from "../gaps/knowledge-gaps.ts";
import type { SupportSlots } from "../slots.ts";
import type { DraftJudgment, DraftToJudge } from "./draft-judgment.ts";
import { judgeReply } from "./judge-reply.ts";
import { type MailCase, readMailCase } from "./mail-case.ts";
import { noteOf, type SupportAction } from "./notes.ts";
import { orderContextOf } from "./order-facts.ts";
import type { ResponseTimes } from "./response-times.ts";
import { verticalOf } from "./vertical.ts";

export type CustomerMail = Pick<MessageRecord, "subject" | "text" | "from" | "headers">;

export interface MailJudgment {
  case: MailCase;
  action: SupportAction;
  verdict: AutonomyVerdict;
  /** Whether the customer's order is known, and is theirs. */
  order_matched: boolean;
  /** What the merchant still has to decide for it. */
  boundary?: SupportBoundary;
}

export interface SupportGap {
  thread_id: string;
  channel: string;
  question: string;
  subject_key: string;
  language: string;
  expectation: string;
}

export interface SupportJudgment {
  noteInbound(mail: MessageRecord): Promise<void>;
  noteOutbound: ResponseTimes["noteOutbound"];
  sweepSla: ResponseTimes["sweepSla"];
  /** Asks the merchant what the brand's knowledge lacks. The conversation waits for the answer. */
  recordGap(gap: SupportGap): Promise<void>;
  /** Together with what its sender wrote before and nobody has answered: "any news?" may be about a refund. */
  judgeMail(mail: MessageRecord): Promise<MailJudgment>;
  /** Nothing for a draft without words. */
  judgeDraft(draft: DraftToJudge): Promise<DraftJudgment | undefined>;
}

/** Says what may happen to a customer's mail, and whether a reply may leave without a person. */
export function createSupportJudgment(brand: Brand, slots: SupportSlots, times: ResponseTimes): SupportJudgment {
  async function judge(mail: CustomerMail, earlier: readonly CustomerMail[] = []): Promise<MailJudgment> {
    const read = readMailCase([...earlier, mail], verticalOf(brand));
    const { classification, source, text } = read;
    const { intent, entities } = classification;
    const order_context = await orderContextOf(brand, slots, mail, entities.order_ref);
    const verdict = evaluateAutonomyGates({
      vertical: read.vertical,
      channel: "email",
      // Whoever names an order wants to know something of it.
      classification: { source, intent, ...(entities.order_ref !== undefined && { category: "order_query" }) },
      inbound_text: text,
      risk_terms: entities.risk_terms,
      draft: { generated_by: "ai", missing_info: [] },
      order_context,
    });
    const boundary = await openBoundaryOf(read, verdict);
    const order_matched = order_context.lookup_status === "matched" && !order_context.needs_disambiguation;
    const action = actionFor(read, verdict, boundary);
    return { case: read, action, verdict, order_matched, ...(boundary && { boundary }) };
  }

  async function openBoundaryOf(read: MailCase, verdict: AutonomyVerdict): Promise<SupportBoundary | undefined> {
    const answered = (await slots.boundaries?.(brand))?.answered() ?? [];
    const { classification } = read;
    const categories = verdict.results.flatMap(
      ({ reason }) => /^l3_(?:intent|backstop):(.+)$/.exec(reason ?? "")?.[1] ?? [],
    );
    return getVerticalPack(read.vertical).boundaries.find(
      (boundary) =>
        !answered.some(({ boundary_id }) => boundary_id === boundary.id) &&
        boundaryTriggered(boundary, { classification, risk_terms: classification.entities.risk_terms }, [], categories),
    );
  }

  return {
    noteInbound: (mail) => times.noteInbound(mail, readMailCase([mail], verticalOf(brand)).classification),
    noteOutbound: times.noteOutbound,
    sweepSla: () => times.sweepSla(),

    async judgeMail(mail) {
      const waiting = await times.unanswered(mail.thread_id);
      return judge(
        mail,
        waiting.filter(({ id }) => id !== mail.id),
      );
    },

    async recordGap({ thread_id, channel, question: asked, subject_key: key, language, expectation }) {
      const question = questionOf(asked);
      if (question === "") return;
      const { intake } = await brand.use(knowledge);
      const asked_by = { kind: "agent", id: brand.anchor()?.assignment.id ?? "system" } as const;
      const { id } = intake.openGap({ question, subject: { type: "support_gap", key }, asked_by });
      intake.addGapWaiter(id, { thread_id, channel, since: brand.clock.now(), language, expectation });
    },

    async judgeDraft(draft) {
      const waiting = await times.unanswered(draft.thread_id);
      return judgeReply(brand, { draft, waiting, judge, noteFor });
    },
  };

  function noteFor({ action, boundary }: MailJudgment, thread_id: string, escalate: boolean): string {
    const first_response_breached = times.isOverdue(thread_id);
    // The answer that is judged here was written by a run, so it waits for somebody.
    const reached = action === "auto_reply" ? "pending_review" : action;
    return noteOf(reached, { escalate }, boundary, { first_response_breached });
  }
}

/** What always takes a person comes before a question that could spare them the next such mail. */
function actionFor(
  { manual_review }: MailCase,
  { autonomous, blocking_gate }: AutonomyVerdict,
  boundary: SupportBoundary | undefined,
): SupportAction {
  if (manual_review.length > 0) return "handoff";
  if (boundary) return "boundary_question";
  if (blocking_gate === "l3_denylist") return "handoff";
  return autonomous ? "auto_reply" : "pending_review";
}
