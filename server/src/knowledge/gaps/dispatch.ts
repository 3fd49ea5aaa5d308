import { work as workFeature } from "../../work/feature.ts";
import { askMessage } from "./ask-words.ts";
import type { AskAttempt, GapAsk } from "./gap-asks.ts";
import type { GapContext } from "./gap-context.ts";
import { type AskChannel, type AskRule, isSameChannel } from "./routes/ask-rules.ts";
import { NO_SHEETS, openAskSheet } from "./routes/ask-sheet.ts";
import { type AskFailure, createGapAskFeishu, NO_FEISHU } from "./routes/feishu.ts";

const UNKNOWN: AskFailure = { ok: false, error: "不确定发没发出去。", fix: "先看对方收到没有，没有就让我再试。" };

export function feishuOf({ brand, slots }: GapContext) {
  return createGapAskFeishu(slots.feishu?.(brand) ?? NO_FEISHU);
}

export function sheetOf({ brand, slots }: GapContext, url: string) {
  return openAskSheet(slots.sheets?.(brand) ?? NO_SHEETS, url);
}

/** Changes the ask as it is stored now: an answer may have come in while a call was awaited. */
export function updateAsk({ asks, brand }: GapContext, ask: GapAsk, change: Partial<GapAsk>): GapAsk {
  const current = asks.get(ask.gap_id) ?? ask;
  const isClosed = current.state === "answered" || current.state === "skipped";
  const next = { ...current, ...change, ...(isClosed && { state: current.state }), updated_at: brand.clock.now() };
  asks.put(next);
  return next;
}

/**
 * Sends the question through each channel of the rule, which stands for its approval. An attempt is stored as unknown
 * before it starts, so that after a crash nothing sends it again by itself.
 */
export async function dispatch(context: GapContext, ask: GapAsk, rule: AskRule) {
  // Whoever was asked under an earlier rule may still reply, and is not asked twice.
  const attempts = ask.attempts.filter(({ state }) => state === "sent");
  const failures: AskFailure[] = [];
  const store = (all: AskAttempt[]): GapAsk => {
    const state = all.some((attempt) => attempt.state === "sent") ? "asking" : "blocked";
    return updateAsk(context, ask, { rule_id: rule.id, attempts: all, state });
  };
  for (const channel of rule.channels) {
    if (attempts.some((earlier) => isSameChannel(earlier.channel, channel))) continue;
    store([...attempts, { channel, state: "failed", error: UNKNOWN.error }]);
    const sent = await send(context, ask, channel).catch((error: unknown) => {
      context.brand.server.report("asking a colleague", error);
      return UNKNOWN;
    });
    if ("ok" in sent) failures.push(sent);
    attempts.push("ok" in sent ? { channel, state: "failed", error: sent.error } : sent);
  }
  const next = store(attempts);
  context.brand.events.append({
    type: "knowledge.gap.asked",
    actor: { kind: "system", id: "knowledge" },
    subject: { type: "knowledge_gap", id: ask.gap_id },
    payload: { gap_id: ask.gap_id, rule_id: rule.id, state: next.state },
  });
  return { ask: next, failures };
}

async function send(context: GapContext, ask: GapAsk, channel: AskChannel): Promise<AskAttempt | AskFailure> {
  if (channel.kind !== "sheet") {
    const sent = await feishuOf(context).send(channel, askMessage(ask, channel.kind === "feishu_dm" ? "dm" : "group"));
    return sent.ok ? { channel: sent.channel, state: "sent", message_id: sent.message_id } : sent;
  }
  const sheet = await sheetOf(context, channel.url);
  const { question, category, context: source } = ask;
  const date = context.brand.clock.now().slice(0, "2026-01-31".length);
  const added = sheet.ok ? await sheet.register({ question, category, source, date }) : sheet;
  return added.ok ? { channel, state: "sent", row: added.row } : added;
}

/** The position speaks to its person, in one conversation for all its open questions. Gives that conversation's id. */
export async function tellPerson({ brand, asks }: GapContext, ask: GapAsk, text: string): Promise<string | undefined> {
  const assignment = brand.server.roles.assignments.get(ask.assignment_id ?? "");
  if (!assignment || assignment.revoked_at) return undefined;
  const { id: position_id, role_id, person_id } = assignment;
  const { work } = await brand.use(workFeature);
  const { id } =
    work.getMatter(asks.conversationOf(position_id) ?? "") ??
    work.createMatter({
      kind: "adhoc",
      title: "知识库答不上的问题找谁",
      position_id,
      role_id,
      participants: [person_id],
    });
  asks.setConversation(position_id, id);
  work.setStatus(id, "open");
  work.appendEvent(id, { kind: "agent_message", text, actor: { kind: "agent", id: position_id } });
  return id;
}
