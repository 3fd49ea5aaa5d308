/*
 * Puts a question to colleagues into words: the status line that people see, the message that goes
 * out, and the notes that ask for a route or report a blocked one. The functions only build
 * strings from the ask and its failures, and sending is left to the callers. In the status line
 * and the notes the question passes through `quoted`, while `askMessage` gives it in full on a
 * line of its own.
 */
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { cutText } from "@plenvaro/contracts/text";
import type { AskAttempt, GapAsk } from "./gap-asks.ts";
import { channelLabel } from "./routes/ask-rules.ts";
import type { AskFailure } from "./routes/feishu.ts";

/** `isKnown`: the answer's card was approved. Until then the knowledge base doesn't have it. */
export function askLine(ask: GapAsk, { reddit, isKnown }: { reddit: boolean; isKnown: boolean }): string {
  const asked = `${reddit ? "这个帖问" : "客户问"}${quoted(ask.question, 40)}`;
  // Without `answered_from` the line says "有人". An answer whose card isn't approved yet gets no
  // word about the knowledge base.
  if (ask.state === "answered") return `${asked} · ${ask.answered_from ?? "有人"}答了${isKnown ? "，已进知识库" : ""}`;
  return `${asked} · 库里没有 · ${standingOf(ask)}`;
}

export function askMessage({ context, question }: GapAsk, where: "dm" | "group", template = ""): string {
  // A template replaces the usual opening, and the context then follows it in brackets. A template
  // of blanks counts as none.
  const opening = template.trim()
    ? `${cutText(template.trim(), 200)}${context ? `（${context}）` : ""}`
    : `【Plenvaro · 待确认问题】${context ? `${context}里` : ""}有人问：`;
  const how = where === "group" ? "对这条消息点「回复」并 @ 我" : "直接回复这条消息就行";
  return [opening, question, `知识库里没有，麻烦给个官方口径——${how}，回复会记进知识库，之后 AI 照这个答。`].join("\n");
}

export function routeQuestion({ context, question, category }: GapAsk): string {
  const about = `${quoted(question, 120)}${category ? `（关于 ${category}）` : ""}`;
  return [
    `${context ? `${context}：` : ""}遇到一个知识库里没有的问题 ${about}，我不想写空话糊弄过去。`,
    "这类问题平时找谁？在飞书群里问（哪个群）、私信谁（给我他的飞书邮箱或手机号），还是登记到哪张在线表格（发我链接）？",
    "告诉我之后我先试一下这条路通不通；说定了，以后同类问题就照这个走，不再问你。",
  ].join("\n");
}

/**
 * Each failure gets a line with its error and its fix, but only the first fallback is shown: three
 * failures with two fallbacks give three lines and one fallback.
 */
export function blockedMessage({ question }: GapAsk, failures: readonly AskFailure[]): string {
  return [
    `按说好的渠道去问 ${quoted(question, 120)} 没问出去：`,
    ...failures.map(({ error, fix }) => `· ${error} 接通办法：${fix}`),
    ...failures.flatMap(({ fallback }) => fallback || []).slice(0, 1),
    "接通了告诉我一声我再试；要换个渠道也直接说。",
  ].join("\n");
}

function standingOf({ state, attempts, conversation_id }: GapAsk): string {
  if (state === "skipped") return "不回";
  // Only attempts that were sent are named here, so one that failed beside them doesn't show while
  // an answer is awaited.
  if (state === "asking")
    return `${attempts.flatMap((one) => (one.state === "sent" ? sentLine(one) : [])).join("，")}，等回答`;
  if (state === "needs_route")
    return `还没定这类问题问谁${conversation_id ? "，已在岗位对话里问你" : "（点「求助外部」配一下）"}`;
  const error = attempts.find((one) => one.state === "failed")?.error;
  return error ? `没问出去：${error}` : "没问出去";
}

function sentLine({ channel, row }: AskAttempt): string {
  // With row 12 the label is followed by "第 12 行"; without a row the label stands alone.
  return `已${channelLabel(channel)}${row === undefined ? "" : `第 ${row} 行`}`;
}

/** A question may hold an outsider's words, which must not close the quotation. */
function quoted(question: string, most: number): string {
  // Spaces and corner brackets are dealt with before the length is measured. With a limit of 40, a
  // line of 40 stays whole and one of 41 is cut and ends in "…".
  const line = singleSpaced(question).replace(/[「」]/g, "");
  return `「${line.length > most ? `${cutText(line, most)}…` : line}」`;
}
