import { maskSensitive } from "@plenvaro/contracts";
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { cutText, sanitizeExternal } from "@plenvaro/contracts/text";
import type { Knowledge } from "@plenvaro/knowledge";
import { detectLanguage } from "@plenvaro/support-core/chat";

type Intake = Pick<Knowledge["intake"], "openGap" | "addGapWaiter">;

export interface DraftNeed {
  question: string;
  subject_key: string;
  /** The position that asks. */
  assignment_id: string;
  thread_id: string;
  card_id: string;
  role_id: string;
}

export interface RedditNeed {
  question: string;
  product?: string;
  /** The card that waits for the answer, once there is one. */
  waiter?: { thread_id: string; card_id?: string };
  /** What the agent has said there, whose language the answer has to have. */
  said?: string;
}

const MOST_QUESTION_CHARS = 200;
const MOST_PRODUCT_CHARS = 60;

/** One line, and nothing in it that every colleague who reads the question shouldn't see. */
export function questionOf(written: string): string {
  return cutText(singleSpaced(maskSensitive(sanitizeExternal(written)).text), MOST_QUESTION_CHARS).trim();
}

/** For a draft that lacks a fact. Gives the gap's id, or nothing without a question. */
export function draftNeedKnowledgeGap({ knowledge, now }: { knowledge: Intake; now: () => string }) {
  return ({ question: asked, subject_key, assignment_id, ...waiter }: DraftNeed): string | undefined => {
    const question = questionOf(asked);
    if (question === "") return undefined;
    const subject = { type: "draft_need", key: subject_key };
    const { id } = knowledge.openGap({ question, subject, asked_by: { kind: "agent", id: assignment_id } });
    return knowledge.addGapWaiter(id, { ...waiter, channel: "draft", since: now() }).id;
  };
}

/** The same for a Reddit reply. It is called again with the card as waiter, and gives the same gap. */
export function redditKnowledgeGap({ knowledge, now }: { knowledge: Intake; now: () => string }) {
  return (
    { assignment_id, role_id }: { assignment_id: string; role_id?: string },
    { question: asked, product = "", waiter, said = "" }: RedditNeed,
  ): string | undefined => {
    const question = questionOf(asked);
    if (question === "") return undefined;
    const about = cutText(product.trim().toLowerCase(), MOST_PRODUCT_CHARS) || "general";
    const subject = { type: "reddit_thread", key: `reddit_gap:${about}` };
    const { id } = knowledge.openGap({ question, subject, asked_by: { kind: "agent", id: assignment_id } });
    const thread_id = waiter?.thread_id.trim();
    if (thread_id) {
      knowledge.addGapWaiter(id, {
        thread_id,
        channel: "reddit",
        since: now(),
        ...(waiter?.card_id && { card_id: waiter.card_id }),
        ...(role_id && { role_id }),
        ...(said.trim() && { language: detectLanguage(said) }),
      });
    }
    return id;
  };
}
