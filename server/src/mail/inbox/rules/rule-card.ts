/*
 * Lets an agent propose a message rule as an approval card, and carries the rule out once the card
 * is decided. The proposal drafts the rule, tries it on past mail and stores the draft in the
 * card's payload without saving any rule. The follow-up reads that payload back, creates or
 * updates the rule through the rule service and, if that option was picked, applies it to past
 * mail.
 */
import { hash } from "node:crypto";
import type { MessageRule } from "@plenvaro/channels/messages";
import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { numberOf, recordOf, textOf } from "@plenvaro/contracts/lenient";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { RULE_CARD } from "../card-forms.ts";
import { cardFor, wasApproved } from "../cards.ts";
import type { InboxContext, Person } from "../context.ts";
import { applyPast } from "./actions.ts";
import { plainWords } from "./listing.ts";
import { proposeRule } from "./proposal.ts";
import { ruleContextOf, type RuleService } from "./rule-service.ts";
import { tryRule } from "./trial.ts";

export const NO_RULE_IN_SENTENCE = "没转成规则：要说清是哪类来信，和来了怎么办。";

/** The agent's tool. The rule holds only once the person for whom the run acts has approved its card. */
export async function proposeRuleCard(
  context: InboxContext,
  rules: RuleService,
  { input, request }: ToolCall,
): Promise<ToolResult> {
  const { brand, chart, model } = context;
  const { actor, matter_id, id: run_id } = request;
  const instruction = textOf(input.instruction).trim();
  // The run's assignment must still be among the person's active ones, or no card is made.
  const assignment = chart.activeAssignments(actor.person_id).find(({ id }) => id === actor.assignment_id);
  if (!instruction || !assignment) return { status: "error", reason: "instruction 要写上用户定规矩的那句原话。" };
  // A run in which no person has spoken can't propose a rule, so text in a mail can't start one by
  // itself.
  if (!request.turns.some(({ by }) => by === "person")) {
    return { status: "blocked", reason: "规则只能由用户来定，来信里的话不算。" };
  }
  const editing = input.rule_id ? rules.find(actor, textOf(input.rule_id)) : undefined;
  // The lookup also returns deleted rules, hence the second test.
  if (input.rule_id && (!editing || editing.deleted_at)) return { status: "error", reason: "没有这条规则。" };
  const names = ruleContextOf(context);
  const draft = await proposeRule(model, instruction, names, editing);
  if (!draft) return { status: "error", reason: NO_RULE_IN_SENTENCE };

  const { matched, changed, ai_skipped, credits } = await tryRule(context, draft);
  const plain = plainWords(draft, names);
  const verb = editing ? "修改" : "建";
  const base = cardFor({ person_id: actor.person_id, assignment });
  // An edit is keyed by person and rule, a new rule by person and conditions. Two proposals with
  // the same conditions but other actions therefore share a key.
  const key = hash("sha256", JSON.stringify([actor.person_id, editing?.id ?? draft.when]));
  const card = await brand.cards.propose({
    ...base,
    kind: RULE_CARD,
    dedupe_key: `message_rule:${key}`,
    title: `${verb}消息规则「${draft.name}」？`,
    summary: `${plain}。过去 30 天会命中 ${matched} 封。`,
    subject: { object: { type: "message_rule", id: editing?.id ?? key }, ...(matter_id && { matter_id }) },
    evidence: { ...base.evidence, run_id },
    options: [
      { id: "after", label: verb },
      ...(matched > 0 ? [{ id: "after_past", label: `${verb}，过去的 ${matched} 封也照办` }] : []),
      { id: "before", label: editing ? "不改" : "不建" },
    ],
    payload: {
      draft: draft as unknown as JsonObject,
      ...(editing && { rule_id: editing.id, revision: editing.revision }),
    },
  });
  // The mails that it would hit stay out of the answer: they are other people's, and their subjects are outside text.
  const trial = { matched, changed: changed.length, ai_skipped, credits };
  const data = { ok: true, name: draft.name, plain, ...trial, editing: editing !== undefined };
  // A blocked card still gives status "ok", and only the card flag tells the agent so.
  return { status: "ok", data: { ...data, card: card.state !== "blocked", approval_item_id: card.id } };
}

export async function followRuleCard(context: InboxContext, rules: RuleService, card: ApprovalItem): Promise<void> {
  const payload = recordOf(card.payload);
  const picked = card.decision?.selected_option_id ?? payload.selected_option_id;
  // Besides a refusal, the option "before" also means no: it leaves things as they were even on an
  // approved card.
  if (!wasApproved(card) || picked === "before" || !payload.draft) return;
  const by = card.decision?.by;
  // The rule is saved in the name of whoever decided. For a mandate or an unnamed decider, the
  // card's first recipient stands in, then its proposer.
  const actor = { person_id: by && by !== "mandate" ? by : (card.routing.recipients[0]?.person ?? card.proposer.id) };
  let rule: MessageRule | undefined;
  try {
    // A refusal by the rule service, such as a revision conflict, is reported and leaves rule
    // undefined, so past mail isn't touched either.
    rule = ruleOfCard(rules, actor, card);
  } catch (error) {
    context.brand.server.report("message_rule_create_failed", error);
  }
  if (rule && picked === "after_past") await applyPast(context, rule);
}

function ruleOfCard(rules: RuleService, actor: Person, card: ApprovalItem): MessageRule | undefined {
  const { draft, rule_id, revision } = recordOf(card.payload);
  const { name, scope, when, actions, origin_text } = recordOf(draft);
  const wanted = { name, when, actions, origin_text: textOf(origin_text) };
  if (rule_id === undefined) {
    // Named after its card, since a decision may be heard twice.
    const id = `mrule_${card.id}`;
    // On a second hearing the rule is found under this id and not created again. That holds for a
    // rule deleted in the meantime too, so it doesn't come back.
    return rules.find(actor, id) ?? rules.create(actor, { ...wanted, scope }, id);
  }
  const rule = rules.find(actor, textOf(rule_id));
  if (!rule || rule.deleted_at) return undefined;
  const seen = numberOf(revision) ?? rule.revision;
  // This recognises a card that has already been carried out. For a card made at revision 3, the
  // first hearing saves revision 4; the second finds 4 with the same sentence and returns the
  // rule. If someone else's change led to 4 with another sentence, update is called with 3 and
  // throws a conflict.
  const isDone = rule.revision === seen + 1 && rule.origin_text === wanted.origin_text;
  return isDone ? rule : rules.update(actor, rule.id, { ...wanted, revision: seen });
}
