/*
 * Assembles the customer support of a brand from its ledgers, judgment, automatic replies and
 * model. Incoming mail enters through `hooks`, first to be noted by the judgment and, for an
 * answer, by the automatic replies. The regular work runs through `beat`, and `followSend` reports
 * mails that have left. The parts share one store and the same instances, so they have to be built
 * in the order of their dependencies.
 */
import type { SupportPort } from "@plenvaro/api/routes/support/desk";
import type { Brand } from "../assembly/brand.ts";
import { mail as mailFeature } from "../mail/feature.ts";
import type { SupportHooks } from "../mail/slots.ts";
import { openAnswerLedger } from "./auto-reply/answer-ledger.ts";
import { createEmailAutoReply, type EmailAutoReply } from "./auto-reply/email-auto-reply.ts";
import { createSupportJudgment, type SupportJudgment } from "./judgment/judgment.ts";
import { packOf } from "./judgment/vertical.ts";
import { createResponseTimes, type SlaSweep } from "./judgment/response-times.ts";
import { openThreadLedger, type ThreadLedger } from "./judgment/thread-ledger.ts";
import { SUPPORT_FILE } from "./migrations.ts";
import { shadowQa } from "./shadow-qa/feature.ts";
import type { SupportSlots } from "./slots.ts";
import { createSupportModel } from "./support-model.ts";
import { createSupportPort } from "./support-port.ts";
import { stageOfThread } from "./thread-stage.ts";

/** The customer support of one brand. It asks for nobody's rights, apart from `port`. */
export interface Support {
  threads: ThreadLedger;
  judgment: SupportJudgment;
  autoReply: EmailAutoReply;
  hooks: SupportHooks;
  port: SupportPort;
  stageOf(text: string, thread_id: string): ReturnType<typeof stageOfThread>;
  /** The overdue mail first. What else is due may fail, and holds up none of it. */
  beat(): Promise<SlaSweep & { shadow_qa?: unknown; work_done: number }>;
  /** The outbox has a new state for one of our mails. */
  followSend(outbox_id: string): Promise<void>;
  /** How the brand's kind of business speaks to a customer who has to wait. */
  waitingNote(): string;
  erase(address: string): number;
}

export function createSupport(brand: Brand, slots: SupportSlots): Support {
  const file = brand.openStore(SUPPORT_FILE);
  const [threads, answers] = [openThreadLedger(file), openAnswerLedger(file)];
  // The automatic replies and the question about a thread's stage use this same function, so a
  // failure in either one pauses the model for both.
  const ask = createSupportModel(brand);
  // The judgment and followSend must work on the same instance, so that a noted send reaches the
  // response times the judgment was given.
  const times = createResponseTimes(brand, threads);
  const judgment = createSupportJudgment(brand, slots, times);
  const autoReply = createEmailAutoReply(brand, { slots, judgment, answers, ask });
  return {
    threads,
    judgment,
    autoReply,
    hooks: { noteInbound: (mail) => judgment.noteInbound(mail), answer: (mail) => autoReply.answer(mail) },
    port: createSupportPort(brand, autoReply),
    stageOf: (text, thread_id) => stageOfThread(threads, ask, { text, thread_id }),

    async beat() {
      // Outside the try: if this sweep fails, the beat fails with it and no comparison is started.
      const sla = await judgment.sweepSla();
      let compared: unknown;
      try {
        compared = await (await brand.use(shadowQa)).sweepIfDue();
      } catch (error) {
        brand.server.report("comparing drafts with what people sent", error);
      }
      // shadow_qa is left out when no round was due or the round failed. Just the overdue mails
      // count as work done.
      return { ...sla, ...(compared !== undefined && { shadow_qa: compared }), work_done: sla.overdue };
    },

    async followSend(outbox_id) {
      const row = (await brand.use(mailFeature)).outbox.get(outbox_id);
      // A mail can pass through both states, so the same outbox id may be noted more than once.
      // Other states, or an unknown id, do nothing.
      if (row?.status === "accepted_by_provider" || row?.status === "confirmed") {
        times.noteSend(row.thread_ref, outbox_id);
      }
    },

    waitingNote: () => packOf(brand).persona.waitingNote,
    erase: (address) => answers.forget(address),
  };
}
