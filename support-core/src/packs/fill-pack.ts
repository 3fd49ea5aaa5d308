/*
 * Completes a pack by reading its persona, rules and intents from row tables and shaping the rows
 * into the fields that `VerticalPack` needs. `packWithContent` reads the tables, and the helpers
 * below turn rows into texts without reading anything themselves, apart from `ruleRowsOf`. The
 * packs call it once without a brand when they load; a call with a brand reads the tables again
 * for that brand. Required single texts throw when absent, while lists may come out empty.
 */
import { readContentTable } from "@plenvaro/contracts/content";
import { type IntentRow, isIntentRow, isPersonaRow, isRuleRow, type PersonaRow, type RuleRow } from "./tables/rows.ts";
import { TABLES } from "./tables/tables.ts";
import type { ChatPlan, ChatRules, EmailRules, PackIntents, Persona, Vertical, VerticalPack } from "./vertical-pack.ts";

/** A pack before its texts are filled in. */
export interface PackBase extends Omit<VerticalPack, "persona" | "chatRules" | "emailRules" | "intents" | "chatPlan"> {
  /**
   * The pack itself supplies only the index; the numbered rules and the template come from rows.
   */
  chatRules: Pick<ChatRules, "boundaryRuleIndex">;
  intents: Pick<PackIntents, "shadowEvalCategories" | "refundIntents">;
}

type RulesByVertical = Readonly<Record<Vertical, readonly RuleRow[]>>;

/**
 * The pack with the texts of its row tables. A content update or an edit may have replaced a table for one brand, so
 * whoever writes for a brand fills the pack for it. Rows that lack a text which every reply needs throw.
 */
export function packWithContent(pack: PackBase, brand?: string): VerticalPack {
  const { persona, intents } = TABLES[pack.key];
  // Both verticals are read even though one pack is filled, because a rule may take its text from
  // the other through `same_as`. Both use the same brand, so a borrowed text is that brand's
  // version.
  const others: RulesByVertical = { goods: ruleRowsOf("goods", brand), digital: ruleRowsOf("digital", brand) };
  const rules = others[pack.key];
  const intentRows = readContentTable(intents, { brand, accepts: isIntentRow });
  // `...pack` has to come first: the full `chatRules` and `intents` then replace the partial ones
  // of the base.
  return {
    ...pack,
    persona: personaFromRows(readContentTable(persona, { brand, accepts: isPersonaRow })),
    chatRules: chatRulesFromRows(rules, pack.chatRules.boundaryRuleIndex, others),
    emailRules: emailRulesFromRows(rules, others),
    intents: { ...pack.intents, ...intentTextsFromRows(intentRows), triageScope: triageScopeFromRows(rules) },
    chatPlan: chatPlanFromRows(intentRows),
  };
}

/**
 * A row's own text wins. Otherwise the row with the same id in the `same_as` vertical supplies it:
 * a digital row without text and with `same_as` "goods" gets the goods text. It looks one step
 * only, so a source that itself borrows throws, as does a row with neither field.
 */
export function ruleText({ id, text, same_as }: RuleRow, others?: Partial<RulesByVertical>): string {
  if (text !== undefined) return text;
  const source = same_as && others?.[same_as]?.find((row) => row.id === id);
  if (source?.text === undefined) {
    throw new Error(`客服规则 ${id}：${same_as} 包里找不到这一条，「同现状」条目无从取材`);
  }
  return source.text;
}

export function chatRulesFromRows(
  rows: readonly RuleRow[],
  boundaryRuleIndex: number,
  others?: Partial<RulesByVertical>,
): ChatRules {
  const template = rows.find(({ set }) => set === "chat_boundary");
  if (!template) throw new Error("客服规则：缺「商家额外边界」那一条模板");
  return {
    numbered: textsOf(rows, "chat", others),
    boundaryRuleIndex,
    boundaryRuleTemplate: ruleText(template, others),
  };
}

/**
 * Unlike the chat and email rules, these two rows need a text of their own, as `same_as` is not
 * followed here.
 */
export function triageScopeFromRows(rows: readonly RuleRow[]): PackIntents["triageScope"] {
  const textOf = (id: string) =>
    onlyText(
      rows.filter((row) => row.id === id),
      id,
    );
  return { include: textOf("triage_scope.include"), exclude: textOf("triage_scope.exclude") };
}

/**
 * Takes the first row and ignores further ones. An empty list throws, but an empty string passes
 * as a text.
 */
function onlyText([row]: readonly { text?: string }[], id: string): string {
  if (row?.text === undefined) throw new Error(`客服规则：缺 ${id}`);
  return row.text;
}

function ruleRowsOf(vertical: Vertical, brand: string | undefined): readonly RuleRow[] {
  return readContentTable(TABLES[vertical].rules, { brand, accepts: isRuleRow });
}

function emailRulesFromRows(rows: readonly RuleRow[], others: RulesByVertical): EmailRules {
  return {
    emailAgent: textsOf(rows, "email_agent", others),
    emailRewrite: textsOf(rows, "email_rewrite", others),
  };
}

/**
 * Keeps the order of the table, so moving a row moves the rule in the finished list.
 */
function textsOf(rows: readonly RuleRow[], set: RuleRow["set"], others?: Partial<RulesByVertical>): string[] {
  return rows.filter((row) => row.set === set).map((row) => ruleText(row, others));
}

function personaFromRows(rows: readonly PersonaRow[]): Persona {
  const rowsIn = (field: PersonaRow["field"]) => rows.filter((row) => row.field === field);
  return {
    name: onlyText(rowsIn("name"), "name"),
    lines: rowsIn("line").map(({ text }) => text),
    waitingNote: onlyText(rowsIn("waiting_note"), "waiting_note"),
  };
}

/**
 * If two label rows name the same intent, the later text wins in `labelsZh`, while the enum line
 * lists both. A row with intent "spam" and text "垃圾" appears there as "spam（垃圾）".
 */
function intentTextsFromRows(rows: readonly IntentRow[]): Omit<PackIntents, keyof PackBase["intents"] | "triageScope"> {
  const labels = rowsOf(rows, "label");
  return {
    labelsZh: Object.fromEntries(labels.map(({ intent, text }) => [intent, text])),
    classifierRules: rowsOf(rows, "classifier").map(({ id: _id, kind: _kind, ...rule }) => rule),
    guideOpeningStrategies: rowsOf(rows, "opening").map(({ text }) => text),
    normalizeEnumLine: `intent 只能取：${labels.map(({ intent, text }) => `${intent}（${text}）`).join("、")}`,
  };
}

function chatPlanFromRows(rows: readonly IntentRow[]): ChatPlan {
  return {
    missingInfo: rowsOf(rows, "missing_info").map(({ label, label_en }) => ({ label, label_en })),
    defaultNextQuestionZh: onlyText(rowsOf(rows, "next_question"), "next_question"),
    handoffReplyEn: onlyText(rowsOf(rows, "handoff_en"), "handoff_en"),
  };
}

function rowsOf<Kind extends IntentRow["kind"]>(rows: readonly IntentRow[], kind: Kind) {
  return rows.filter((row): row is Extract<IntentRow, { kind: Kind }> => row.kind === kind);
}
