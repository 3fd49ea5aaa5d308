import type { MessageRecord } from "@plenvaro/channels/messages";
import { hasInternalWords, l3TablesOf, scanDraftClaims, scanOutboundCommitment } from "@plenvaro/support-core/gates";
import { isMarketplaceRelayAddress } from "@plenvaro/support-core/mail";
import {
  evaluateLeakGuard,
  LEAK_REWRITE_INSTRUCTION,
  type LeakVerdict,
  type Vertical,
} from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import { mail as mailFeature } from "../../mail/feature.ts";
import type { DraftJudgment, DraftToJudge } from "./draft-judgment.ts";
import { internalInstructions } from "./instructions.ts";
import type { CustomerMail, MailJudgment } from "./judgment.ts";

interface ReplyContext {
  draft: DraftToJudge;
  /** The mails that the draft answers, oldest first. Empty where they are stored no more. */
  waiting: readonly MessageRecord[];
  judge: (mail: CustomerMail, earlier?: readonly CustomerMail[]) => Promise<MailJudgment>;
  noteFor: (judged: MailJudgment, thread_id: string, escalate: boolean) => string;
}

export interface ReplyFindings {
  /** Codes, for people and the log. No words of the reply. */
  codes: string[];
  leak: LeakVerdict;
}

/** Both scans of outgoing text, and the leak guard. */
export async function findingsIn(
  brand: Brand,
  reply: {
    text: string;
    known_text?: string | undefined;
    vertical: Vertical;
    order_matched: boolean;
    rewrites?: number;
  },
): Promise<ReplyFindings> {
  const { text, known_text = "", vertical, order_matched, rewrites = 0 } = reply;
  const { hits, unsourced_concession } = scanOutboundCommitment(text, l3TablesOf(vertical));
  const instructions = await internalInstructions(brand);
  const leak = evaluateLeakGuard({ reply: text, instructions, rewrites });
  const codes = [
    ...scanDraftClaims(text, known_text, { order_matched }).map(({ code }) => code),
    ...hits.map(({ rule }) => rule),
    ...(unsourced_concession ? ["unsourced_concession"] : []),
    ...(leak.leaked ? ["instruction_leak"] : []),
    ...(hasInternalWords(text) ? ["internal_words"] : []),
  ];
  return { codes: [...new Set(codes)], leak };
}

/** Judges a reply that a run wants to propose. A leaking one goes back to its writer once, and then to a person. */
export async function judgeReply(
  brand: Brand,
  { draft, waiting, judge, noteFor }: ReplyContext,
): Promise<DraftJudgment | undefined> {
  const { thread_id, inbound_text, reply_text, known_text, rewrites = 0 } = draft;
  if (reply_text.trim() === "") return undefined;
  const [latest, earlier] = [waiting.at(-1), waiting.slice(0, -1)];
  const judged = await judge(latest ?? { subject: "", text: inbound_text, from: { email: "" }, headers: {} }, earlier);
  const { codes, leak } = await findingsIn(brand, {
    text: reply_text,
    known_text: [inbound_text, ...waiting.map(({ text }) => text), known_text].filter(Boolean).join("\n"),
    vertical: judged.case.vertical,
    order_matched: judged.order_matched,
    rewrites,
  });
  const found = await Promise.all(waiting.map((mail) => obstaclesOf(brand, mail)));
  const obstacles = [...new Set([codes, ...found].flat())];
  const { verdict, action } = judged;
  return {
    ...(leak.action === "rewrite"
      ? { action: "rewrite", instruction: LEAK_REWRITE_INSTRUCTION }
      : { action: "propose" }),
    // What the mail itself asks for counts too: a boundary that is open, or a rule that wants a person.
    verdict: { ...verdict, autonomous: verdict.autonomous && action === "auto_reply" && obstacles.length === 0 },
    findings: obstacles,
    note: noteFor(judged, thread_id, codes.length > 0),
  };
}

/** Where no reply leaves without a person, whatever it says. */
async function obstaclesOf(brand: Brand, mail: MessageRecord): Promise<string[]> {
  const { mailboxes } = await brand.use(mailFeature);
  const account = mailboxes.mailAccounts().find(({ address }) => address === mail.account);
  return [
    ...(account?.shadow_mode ? ["watch_only"] : []),
    ...([mail.from, ...mail.to, ...mail.cc].some(({ email }) => isMarketplaceRelayAddress(email)) ? ["amazon"] : []),
    ...(mail.injection_suspected ? ["injection_suspected"] : []),
  ];
}
