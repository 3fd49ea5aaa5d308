/*
 * Turns a draft handed in by a run into an approval card, or into an error that tells the agent
 * what to change. The attachments are resolved and the body finished first, then the proposal is
 * built and judged by the guard, and only then is the card proposed. New and reworked drafts both
 * take their shape from cardOf. The level and the mandate check come from termsOf, which runs
 * while the card is built and is also handed to propose as a function. The run's retriedTools
 * remembers that a rewrite was asked for, and the payload records it.
 */
import { hash } from "node:crypto";
import type { ApprovalInput, JsonObject, JsonValue } from "@plenvaro/contracts";
import type { DraftPayload, ToolResult } from "@plenvaro/contracts/runs";
import { commitmentKnown, cutCharacters } from "@plenvaro/contracts/text";
import { DRAFT_TOOL, plainText } from "@plenvaro/stand-ins/direct";
import { computeApprovedDraftHash, type FinishedDraft, outwardFields } from "../../cards/index.ts";
import type { LiveRun } from "../live/live-run.ts";
import { runPort } from "../run-parts.ts";
import { boundDraft, reworkedCardOf, reworkedPayload } from "../reply-actions/reworked-card.ts";
import { actionOf, recipientsFor } from "./card-routing.ts";
import { checkDraftMandate } from "./draft-mandate.ts";
import { guarded } from "./guard-draft.ts";

type DraftCard = Omit<ApprovalInput, "workspace_id" | "payload"> & { payload: JsonObject };

const SUMMARY_CHARS = 120;
const MOST_ATTACHMENTS = 5;
/**
 * Context of other kinds is left out of the material that can support a promise.
 */
const FACT_KINDS = new Set(["policy", "brand", "fact_card", "order"]);

/** A position without an action for the channel may draft all the same: its holder decides every such card. */
export async function createDraft(run: LiveRun, handedIn: DraftPayload): Promise<ToolResult> {
  const attached = await attachedFiles(run, handedIn.attachments ?? []);
  if ("refusal" in attached) return { status: "error", reason: attached.refusal };
  // From here on the draft carries the resolved files, not the references that the agent gave.
  const written = { ...handedIn, attachments: attached.files };
  const finished = run.basis.finish(written.body);
  // A rewrite is asked for once in a run. If the second attempt still needs one, it goes on with
  // the finished text. passCall marks tools in the same set, so the two share that one chance.
  if (finished.rewrite && !run.retriedTools.has(DRAFT_TOOL)) {
    run.retriedTools.add(DRAFT_TOOL);
    return { status: "error", reason: finished.rewrite };
  }
  // Tests the finished text, so a body that finishing has emptied is refused as well.
  if (finished.text === "") return { status: "error", reason: "body 要写回信的正文。" };
  const judged = await guarded(run, proposalOf(run, { ...written, body: finished.text }));
  if ("refusal" in judged) return { status: "error", reason: judged.refusal };
  // termsNow is a function so that a halt, a revoked mandate or new words since the card was built
  // count when it is called.
  const live = { signal: run.signal, termsNow: () => termsOf(run, written.channel) };
  const card = await run.host.brand.cards.propose({ ...withGrounding(judged.proposal, finished), live });
  if (card.state === "blocked") {
    return { status: "error", reason: "draft_blocked：草稿里有密钥之类不能外发的内容，没有出卡。去掉后再交一次。" };
  }
  // Reached only with a card that exists and isn't blocked.
  await finished.placed(card);
  return { status: "ok", data: { approval_item_id: card.id, state: card.state } };
}

/** A card that names a file which can't be sent could be approved and never leave. */
async function attachedFiles(
  { host, matter }: LiveRun,
  refs: readonly JsonValue[],
): Promise<{ files: JsonObject[] } | { refusal: string }> {
  // Returns before the port is asked, so a brand without that feature can still draft plain mail.
  if (refs.length === 0) return { files: [] };
  const unavailable = (why: string) => ({
    refusal: `attachments_unavailable：${why}，没有出卡。改掉 attachments，正文里也不要说有这个附件，再交一次。`,
  });
  // Five references pass and a sixth refuses the whole draft; none is dropped silently.
  if (refs.length > MOST_ATTACHMENTS) return unavailable(`一封信最多带 ${MOST_ATTACHMENTS} 个附件`);
  const answer = await runPort(host.brand, "draftFiles")?.(matter.id, refs);
  if (!answer) return unavailable("回信带不了附件");
  return "files" in answer ? answer : unavailable(`「${answer.missing}」不是同事在这件事里发过的附件`);
}

/** Under the halt a draft waits for a person, and so it does while somebody has said what the run hasn't heard yet. */
function termsOf({ host: { brand }, actor, steering }: LiveRun, channel: string) {
  const { halt } = brand.server;
  const action = actionOf(brand, actor, ({ draft_channel }) => draft_channel === channel);
  // A single message that the run hasn't taken in yet is enough to bring the level down to L1.
  const isHeldBack = halt.isHalted("all") || halt.isHalted("outbound") || steering.pending() > 0;
  const level = action && !isHeldBack ? action.level : "L1";
  return { level, mandate_check: checkDraftMandate(brand, actor, action) } as const;
}

/**
 * Runs after the guard, so the guard judges the payload without these fields. They replace payload
 * fields of the same name.
 */
function withGrounding(card: DraftCard, { fields, citations, isIncomplete }: FinishedDraft): DraftCard {
  const own = card.evidence.citations ?? [];
  // If the card cites A and finishing found A and B, only B is added.
  const more = citations.filter(({ fact_card_id: id }) => !own.some(({ fact_card_id }) => fact_card_id === id));
  return {
    ...card,
    payload: { ...card.payload, ...fields },
    ...(more.length > 0 && { evidence: { ...card.evidence, citations: [...own, ...more] } }),
    ...(isIncomplete && { automation: { ...card.automation, level_at_creation: "L1" } }),
  };
}

/** A reworked draft goes onto its own card, as its next version. */
function proposalOf(run: LiveRun, written: DraftPayload): DraftCard {
  // The lookup uses the key of the draft as written, but the card keeps its own key below. A
  // changed subject or recipient would otherwise give a new key, and so a second card.
  const binding = reworkedCardOf(run, written, dedupeKeyOf(run, written));
  if (!binding) return cardOf(run, written);
  const draft = boundDraft(binding, written);
  const card = cardOf(run, draft);
  return { ...card, dedupe_key: binding.item.dedupe_key, payload: reworkedPayload(run, binding, draft, card.payload) };
}

function cardOf(run: LiveRun, draft: DraftPayload): DraftCard {
  const { id: run_id, actor, matter, seen } = run;
  const { channel, subject, body, thread_external_id: thread, citations } = draft;
  const action = actionOf(run.host.brand, actor, ({ draft_channel }) => draft_channel === channel);
  // Without an action for the channel the rule is "role_holder", which recipientsFor turns into
  // the actor in person.
  const rule = action?.route_to ?? "role_holder";
  const { level, mandate_check } = termsOf(run, channel);
  return {
    kind: "outbound_draft",
    role_id: actor.role_id,
    dedupe_key: dedupeKeyOf(run, draft),
    title: `回信：${subject.trim() || matter.title}`,
    summary: cutCharacters(body.trim().replace(/\s+/g, " "), SUMMARY_CHARS),
    payload: { ...payloadOf(draft), ...outwardFieldsOf(run) },
    proposer: { kind: "agent", id: actor.assignment_id, assignment_id: actor.assignment_id },
    subject: {
      object: thread === undefined ? { type: "matter", id: matter.id } : { type: "thread", id: thread },
      matter_id: matter.id,
    },
    evidence: { source_events: [], provenance: { seen }, run_id, citations },
    automation: { level_at_creation: level, mandate_check },
    routing: {
      recipients: recipientsFor(rule, actor),
      rule,
      escalation: { after_hours: 24, business_hours: true, chain: ["owner"], escalated_at: [] },
      separation_of_duties: action?.separation_of_duties ?? false,
    },
    priority: "queue",
  };
}

function payloadOf(draft: DraftPayload): JsonObject {
  const { channel, to, subject, body: text, child_change_ids, thread_external_id, attachments, reply_to } = draft;
  // The first address becomes the contact, while the full list stays in recipients. The hash
  // covers the same subject and text that the body holds, so a change to either here must reach
  // both.
  return {
    channel,
    to: to[0] === undefined ? undefined : { type: "contact", id: to[0] },
    recipients: to,
    body: { subject, text },
    approved_draft_hash: computeApprovedDraftHash({ title: subject, text }),
    child_change_ids,
    thread_ref: thread_external_id,
    ...(attachments?.length && { attachments }),
    reply_to,
  };
}

/** The same position writing the same mail again, while its card is open, makes a new version of that card. */
function dedupeKeyOf({ matter, actor }: LiveRun, { channel, to, subject, thread_external_id }: DraftPayload): string {
  // Order, case and outer spaces don't matter: "Bo", "al " and "al", "bo" give the same key.
  const addresses = to.map((address) => address.trim().toLowerCase()).sort();
  // In a thread its id takes the subject's place, so a new subject line keeps the key. Outside a
  // thread, another subject means another card.
  const mail = [matter.id, actor.assignment_id, channel, addresses, thread_external_id ?? subject];
  return `dk_draft_${hash("sha256", JSON.stringify(mail))}`;
}

/** A draft may promise what the brand's people and its own records say. What a customer claims supports nothing. */
function outwardFieldsOf({ request, facts, basis, retriedTools }: LiveRun): JsonObject {
  // A run without a request has no turns or context, and is left with its facts and those of its
  // basis.
  const { turns = [], context = [] } = request ?? {};
  // The newest first: only so many keys are kept.
  const words = turns.filter(({ by }) => by === "person").reverse();
  const material = context.filter(({ kind }) => FACT_KINDS.has(kind)).map(({ content }) => plainText(content));
  return outwardFields({
    commitment_known: commitmentKnown([...words.map(({ text }) => text), ...facts, ...material, ...basis.facts]),
    outward_retried: retriedTools.has(DRAFT_TOOL),
  });
}
