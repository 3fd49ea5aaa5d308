import { type ApprovalItem, HARD_CEILING_RULE, type JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf, type CardContent } from "@plenvaro/contracts/cards";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { AMOUNT, commitmentKnown, KNOWN_NUMBER_PREFIX, normalizedTextOf, numberKey } from "@plenvaro/contracts/text";
import { outwardContextOf, outwardPartsOf } from "../../cards/index.ts";
import { mailFace, socialPostAfterOf } from "./card-face.ts";
import type { AskingRun } from "./ports.ts";
import { amountsIn } from "./reading/amounts.ts";
import { haveOthersSpoken, ownTextsOf } from "./reading/turns.ts";

// What the person can't have known when they gave the order, and has to see before the card is approved for them.

const CURRENCY_PRICE_SPAN = new RegExp(AMOUNT, "gi");
const FIGURE = /\d[\d,]*(?:\.\d+)?/;
const ADDRESS = /(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g;
const KNOWLEDGE_KINDS = ["fact_card", "policy"];
const LIST_WARNINGS = [
  ["missing_vars", "稿子里还有没填的空"],
  ["forbidden_hits", "稿子里有禁用的说法"],
  ["conflicts", "和已排的帖子时间冲突"],
] as const;

export interface UngroundedPrice {
  quote: string;
  numKey: string;
  message: string;
}

export function issuesOf(card: ApprovalItem, run: AskingRun): string[] {
  const { request } = run;
  const flagged = card.outward_check?.status === "flagged" ? card.outward_check.hits : [];
  return [
    ...flagged.map(({ quote, message }) => `「${quote}」${message}`),
    ...overMandate(card),
    ...ungroundedPricesOf(card, knownNumbersOf(request)).map(({ message }) => message),
    ...strangersOf(card, run).map((address) => `收件人 ${address} 不是你点名的，也不是来信人`),
    ...unnamedMoneyOf(card, request),
  ];
}

/** What the tool itself has remarked. */
export function warningsOf(data: JsonObject): string[] {
  const listed = LIST_WARNINGS.filter(([key]) => Array.isArray(data[key]) && data[key].length > 0);
  return [...(data.needs_recipient === true ? ["还没有收件地址"] : []), ...listed.map(([, warning]) => warning)];
}

export function overMandate({ automation, routing }: Pick<ApprovalItem, "automation" | "routing">): string[] {
  const { within, caps_hit } = automation.mandate_check;
  const caps = caps_hit.filter((cap) => cap !== HARD_CEILING_RULE);
  return [
    ...(caps.length > 0 ? [`超出了职责里设的上限（${caps.join("、")}）`] : []),
    ...(!within && caps_hit.length === 0 ? ["这张卡的额度没核过"] : []),
    ...(routing.recipients.some(({ reconfirm }) => reconfirm) ? ["超了授权、要你再确认一次"] : []),
  ];
}

/** Prices that nobody has confirmed. A card that knows its commitments had them judged by the outward check. */
export function ungroundedPricesOf(card: CardContent, knownNums: ReadonlySet<string>): UngroundedPrice[] {
  const post = socialPostAfterOf(card);
  if ((!post && card.kind !== "outbound_draft") || outwardContextOf(card.payload).known) return [];
  const text = normalizedTextOf(post ? post.body : outwardPartsOf(card.payload).join("\n"));
  const prices = new Map<string, UngroundedPrice>();
  for (const [match] of text.matchAll(CURRENCY_PRICE_SPAN)) {
    const quote = match.trim().replace(/[.,]$/, "");
    const numKey = numberKey(FIGURE.exec(quote)?.[0] ?? "");
    if (numKey === "" || prices.has(numKey) || knownNums.has(KNOWN_NUMBER_PREFIX + numKey)) continue;
    prices.set(numKey, { quote, numKey, message: `稿子里有知识库未收录的价格「${quote}」，你在对话里也还没确认过` });
  }
  return [...prices.values()];
}

export function moneyOf({ payload }: CardContent): JsonObject | undefined {
  const { money } = membersOf(payload);
  return money === undefined || money === null ? undefined : membersOf(money);
}

function knownNumbersOf(request: RunRequest): Set<string> {
  const facts = request.context.filter(({ kind }) => KNOWLEDGE_KINDS.includes(kind));
  const factTexts = facts.map(({ content }) => textOf(content) ?? JSON.stringify(content));
  return new Set(commitmentKnown([...ownTextsOf(request).reverse(), ...factTexts]));
}

/**
 * The model chooses the recipients, and any text that it has read can talk it into others, without spelling them out.
 * So it is believed only while it has read nothing but the person's words, and those name no address.
 */
function strangersOf(card: ApprovalItem, { request, facts, hasReadOutside }: AskingRun): string[] {
  const { participants } = membersOf(request.context.find(({ kind }) => kind === "thread")?.content);
  const ofThread = Array.isArray(participants) ? participants.flatMap((entry) => textOf(entry) ?? []) : [];
  const meant = addressesIn([...ownTextsOf(request), ...ofThread, ...facts]);
  if (meant.size === 0 && !hasReadOutside && !haveOthersSpoken(request)) return [];
  // An entry that is more than one plain address is never among the meant ones.
  return mailFace(card).to.filter((address) => !meant.has(address.trim().toLowerCase()));
}

function unnamedMoneyOf(card: ApprovalItem, request: RunRequest): string[] {
  const { amount, currency } = moneyOf(card) ?? {};
  if (typeof amount !== "number") return [];
  const [said = ""] = ownTextsOf(request).slice(-1);
  return amountsIn(said).includes(amount) ? [] : [`金额 ${amount} ${textOf(currency) ?? ""} 不是你说的数`];
}

function addressesIn(texts: readonly string[]): Set<string> {
  return new Set(texts.flatMap((text) => text.toLowerCase().match(ADDRESS) ?? []));
}
