import { maskSensitive } from "@plenvaro/contracts";
import { detectLanguage } from "@plenvaro/support-core/chat";
import { mapChatIntentToL3 } from "@plenvaro/support-core/gates";
import type { GapExpectation } from "../../knowledge/gaps/expectation.ts";
import type { SupportJudgment } from "../judgment/judgment.ts";
import { questionOf } from "./knowledge-gaps.ts";

export interface ChatQuestion {
  intent: string;
  question: string;
  thread_id: string;
  session_id: string;
}

/** A visitor asked what the brand's knowledge lacks: asks the merchant, and tells the visitor what happens next. */
export function chatKnowledgeGap({
  judgment,
  composer,
}: {
  judgment?: Pick<SupportJudgment, "recordGap">;
  composer: GapExpectation;
}) {
  return async ({ intent, question: asked, thread_id, session_id }: ChatQuestion) => {
    // What a person decides in any case is theirs from now on.
    const preset = mapChatIntentToL3(intent, "high") === undefined ? "checking" : "handing_over";
    await judgment?.recordGap({
      thread_id,
      channel: "chat",
      question: questionOf(asked),
      subject_key: `support_gap:${intent}`,
      language: detectLanguage(asked),
      expectation: preset,
    });
    return composer.compose({ preset, customer_text: maskSensitive(asked).text, ref: session_id });
  };
}
