import type { ApprovalInput, JsonObject } from "@plenvaro/contracts";
import { numberOf, recordOf, recordsOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import type { LiveRun } from "../live/live-run.ts";
import type { DraftVerdict, GuardedDraft } from "../run-part.ts";
import { runPort } from "../run-parts.ts";

const UNJUDGED = "这封回信没能自动检查，请你看过再发。";

type Draft = Pick<ApprovalInput, "routing" | "context" | "dedupe_key"> & { payload: JsonObject };

/**
 * The proposal with what the guard says of it, or why it goes back to the agent. The payload is checked as the card
 * would hold it: a reworked draft keeps its card's recipients.
 */
export async function guarded<Proposal extends Draft>(
  run: LiveRun,
  proposal: Proposal,
): Promise<{ proposal: Proposal } | { refusal: string }> {
  const { matter, conversation, facts, basis, draftsSentBack } = run;
  const { channel, recipients, thread_ref, body, attachments } = proposal.payload;
  const thread_external_id = textOf(thread_ref) || undefined;
  const key = proposal.dedupe_key ?? "";
  const { subject, text } = recordOf(body);
  const rewrites = draftsSentBack.get(key) ?? 0;
  const verdict = await verdictOn(run, {
    matter_id: matter.id,
    // The first mail to somebody is none.
    is_reply: thread_external_id !== undefined || matter.kind === "conversation",
    thread_external_id,
    channel: textOf(channel),
    recipients: textsOf(recipients),
    subject: textOf(subject),
    body: textOf(text),
    files: recordsOf(attachments).map(({ name, mime, size }) => ({
      name: textOf(name),
      mime: textOf(mime),
      size: numberOf(size) ?? 0,
    })),
    inbound_text: conversation.inbound ?? "",
    known_text: [...facts, ...basis.facts].join("\n"),
    rewrites,
  });
  if (verdict?.action !== "rewrite") return { proposal: verdict ? withVerdict(proposal, verdict) : proposal };
  draftsSentBack.set(key, rewrites + 1);
  return { refusal: `${verdict.note}\n${verdict.rewrite_instruction}` };
}

/** Without a verdict a reply could pass by its tag alone, so a guard that fails sends it to a person. */
async function verdictOn({ host: { brand } }: LiveRun, draft: GuardedDraft): Promise<DraftVerdict | undefined> {
  try {
    return await runPort(brand, "draftGuard")?.(draft);
  } catch (error) {
    brand.server.report("judging a reply", error);
    return { action: "propose", note: UNJUDGED, gate_context: [], gate_verdict: { autonomous: false } };
  }
}

function withVerdict<Proposal extends Draft>(
  proposal: Proposal,
  { note, gate_context: gates, gate_verdict }: Extract<DraftVerdict, { action: "propose" }>,
): Proposal {
  const { routing, context } = proposal;
  const recipients = routing.recipients.map((recipient) => ({ ...recipient, reason: recipient.reason ?? note }));
  return { ...proposal, routing: { ...routing, recipients }, context: { ...context, gates, gate_verdict } };
}
