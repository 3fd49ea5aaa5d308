/*
 * Writes a fact card as a markdown page and reads cards back from such text. The JSON envelope in
 * the HTML comment is the data. The readable part below it is ignored on reading, so an edit made
 * there is lost on import. Both directions depend on the same opening and closing marks.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { KnowledgeError } from "../knowledge-error.ts";
import type { FactCard, Provenance } from "./fact-card.ts";

const OPENING = "<!-- plenvaro:fact-card";
const CLOSING = "-->";

/** The whole card as JSON in a comment, its envelope, and below it the same for people to read. */
export function cardToMarkdown(card: FactCard): { path: string; content: string } {
  const { layer, domain, sensitivity, status, confidence, conflicts = [] } = card;
  const readable = [
    `# ${card.subject.key}`,
    "",
    `- 层：${layer}　域：${domain}　敏感度：${sensitivity}　状态：${status}`,
    `- 负责人：${card.owner}　置信度：${confidence.state}（${confidence.value}）`,
    "",
    card.statement,
    "",
    "## 出处",
    ...card.provenance.map(provenanceLine),
    ...(conflicts.length > 0 ? ["", "## 冲突（双值并存，不覆盖）"] : []),
    ...conflicts.map((conflict) => `- ${conflict.with}：${conflict.note}`),
  ];
  const envelope = [OPENING, JSON.stringify(card, null, 2).replaceAll(CLOSING, String.raw`--\u003e`), CLOSING];
  // A statement that holds an envelope must not come back as a second card.
  const below = readable.join("\n").replaceAll(OPENING, OPENING.replace("<", "&lt;"));
  return { path: `${layer}/${card.id}.md`, content: `${envelope.join("\n")}\n\n${below}\n` };
}

/** Only the envelopes count. One that is damaged fails the whole text. */
export function cardsFromMarkdown(content: string): FactCard[] {
  const cards: FactCard[] = [];
  for (let start = content.indexOf(OPENING); start !== -1;) {
    const closing = content.indexOf(CLOSING, start);
    // Without a closing mark, the rest of the text is parsed as the envelope's JSON.
    const end = closing === -1 ? content.length : closing;
    cards.push(cardOf(content.slice(start + OPENING.length, end)));
    // Searching on from the end passes over an opening mark that stands inside the card's own
    // JSON.
    start = content.indexOf(OPENING, end);
  }
  if (cards.length === 0) throw new KnowledgeError("invalid_input", "markdown 里没有事实卡信封");
  return cards;
}

function cardOf(json: string): FactCard {
  const card = parsedEnvelope(json);
  if (!isRecord(card) || typeof card.id !== "string" || card.id === "") {
    throw new KnowledgeError("invalid_input", "事实卡信封缺少 id，导入会丢失身份");
  }
  if (!Array.isArray(card.provenance) || card.provenance.length === 0) {
    throw new KnowledgeError("invalid_input", "事实卡信封缺少出处", { id: card.id });
  }
  // Beyond the id and a non-empty provenance nothing is checked: the other fields are as they
  // stood in the JSON.
  return card as unknown as FactCard;
}

function parsedEnvelope(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch (error) {
    throw new KnowledgeError("invalid_input", "事实卡信封不是合法 JSON", { cause: (error as SyntaxError).message });
  }
}

function provenanceLine({ source, ref, locator, quote }: Provenance): string {
  return `- ${source}：${ref}${locator ? `（${locator}）` : ""}${quote ? `「${quote}」` : ""}`;
}
