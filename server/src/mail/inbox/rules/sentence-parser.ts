/*
 * Turns a Chinese or English sentence into a mail rule draft with regular expressions alone.
 * Exception clauses are cut out first, the rest is split at the first action phrase, conditions
 * are read from the front part and actions from the whole rest, and sanitizeRuleDraft has the last
 * word on the result. The patterns are shared by all calls, so those with the g flag go only to
 * match, matchAll and replace, while test and exec, which would keep a position between calls, get
 * patterns without it.
 */
import {
  KIND_ZH,
  MESSAGE_KINDS,
  sanitizeRuleDraft,
  type RuleAction,
  type RuleCondition,
  type RuleContext,
  type RuleDraft,
} from "@plenvaro/channels/messages";
import { cutText } from "@plenvaro/contracts/text";

const LONGEST_SENTENCE = 1000;

const ADDRESS = /(?<![\w.+@-])(?:[\w.+-]*@)?[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]{2,}/gi;
/**
 * Group 1 is text in quotation marks, group 2 a bare word that ends at a space, at punctuation or
 * at 的, 就 or 都, so 主题包含退款的邮件 gives 退款. quotedIn reads both by position, so a pattern that embeds
 * this must not put a capture group before it.
 */
const QUOTED = String.raw`(?:[「“"]([^」”"]+)[」”"]|([^\s，,。；;的就都]+))`;
const HAS = String.raw`(?:里|中)?\s*(?:包含|含有|含|带有|带|有|contains?|has)\s*`;
const SUBJECT = new RegExp(`(?:主题|标题|subject)${HAS}${QUOTED}`, "gi");
const BODY = new RegExp(`(?:(?:正文|内容|body)${HAS}|提到\\s*|mentions?\\s+)${QUOTED}`, "gi");
const LABEL = new RegExp(
  String.raw`(?:[打加贴]上?个?标签|标记?[为成]|\b(?:label|tag)(?: (?:it|them))?(?: as)?)\s*${QUOTED}`,
  "i",
);
const RECORD = new RegExp(`(?:记到|记进|记录到)\\s*${QUOTED}|记下来`);
const HAND_TO = /(?:交给|转给|分给|\b(?:hand|give|route|assign)\b[^,.]{0,60}?\bto\b)([^，,。；;]+)/i;
const EXCEPT = /(?:除了|\bexcept\b)([^，,。；;）)]|\.(?=\w))+|[\w.@+-]+\s*除外/gi;
const TO_ACCOUNT = /(?:发到|发给|寄到|\bsent to)\s*$/i;

const PLAIN_ACTIONS: readonly (readonly [RegExp, RuleAction])[] = [
  [/只是通知|当[作成]?通知|不用管|别烦我|不[要用]?烦我|不用回|忽略|\b(?:ignore|mute)\b/i, { type: "notice" }],
  [/简报|每[天日]汇总|\bdigest\b/i, { type: "digest" }],
  [/(?:告诉|通知|提醒)我|\b(?:tell|notify|alert) me\b/i, { type: "notify" }],
  [/起草|[写拟]个?回[信复]|\bdraft\b/i, { type: "draft" }],
];

/** Where the sentence stops saying which mail it means. */
const FIRST_ACTION =
  /交给|转给|分给|[打加贴]上?个?标签|标记?[为成]|记[到进下录]|只是通知|当[作成]?通知|不用[管回]|别烦我|忽略|[放进到]+[^，,。]{0,4}简报|(?:告诉|通知|提醒)我|起草/;
const FILLER =
  /^(?:以后|今后|凡是|所有|如果|要是|请|把|收到|[，,\s])+|(?:的?(?:邮件|来信|信|消息)|都|就|一律|直接|请|[，,\s])+$/g;

/** Reads a rule without a model. What it can't make out, it leaves to the model that will see each mail. */
export function parseRuleSentence(said: string, context: RuleContext): RuleDraft | undefined {
  const sentence = cutText(said.trim(), LONGEST_SENTENCE);
  // Exceptions are taken out before anything else is read, or the excepted address would come back
  // as a "from" condition.
  const except = (sentence.match(EXCEPT) ?? []).flatMap((clause) => clause.match(ADDRESS) ?? []);
  const rest = sentence.replace(EXCEPT, " ");
  const [about = ""] = rest.split(FIRST_ACTION, 1);
  // A sentence that opens with its action has nothing in front of it, so the conditions are then
  // sought in all of it.
  const conditions = conditionsIn(about || rest);
  // With no action phrase, split gives back the whole text and the description stays empty.
  // Otherwise filler goes from both ends: 所有催款的邮件 becomes 催款.
  const description = about === rest ? "" : about.replace(FILLER, "");
  if (conditions.length === 0) conditions.push({ type: "ai", value: description });
  // No mail comes from two senders, so a list of them means any one.
  const isList = conditions.length > 1 && conditions.every(({ type }) => type === "from" || type === "kind");
  const isAny = /或|\bor\b/i.test(about) || (isList && new Set(conditions.map(({ type }) => type)).size === 1);
  const scope = { kind: /只对我|我自己的|\bonly for me\b/i.test(rest) ? "personal" : "brand" };
  const when = { match: isAny ? "any" : "all", conditions, except };
  return sanitizeRuleDraft({ scope, when, actions: actionsIn(rest, context) }, sentence, context);
}

function conditionsIn(text: string): RuleCondition[] {
  const words = (type: "subject_has" | "body_has", pattern: RegExp): RuleCondition[] =>
    Array.from(text.matchAll(pattern), (match) => ({ type, value: quotedIn(match) }));
  // Subject and body clauses go first, so that an address or a kind's name quoted in them isn't
  // read as a condition of its own.
  const plain = text.replace(SUBJECT, " ").replace(BODY, " ");
  const addresses = Array.from(plain.matchAll(ADDRESS), ({ 0: value, index }): RuleCondition => {
    return { type: TO_ACCOUNT.test(plain.slice(0, index)) ? "to_account" : "from", value };
  });
  const kinds = MESSAGE_KINDS.filter((kind) => plain.includes(KIND_ZH[kind]));
  // Group 1 is the negation, so 没有附件 gives false and a plain 附件 gives true.
  const attachment = /(不带|没有|without (?:an )?)?(?:附件|attachment)/i.exec(plain);
  return [
    ...addresses,
    ...words("subject_has", SUBJECT),
    ...words("body_has", BODY),
    ...kinds.map((value): RuleCondition => ({ type: "kind", value })),
    ...(attachment ? [{ type: "has_attachment" as const, value: attachment[1] === undefined }] : []),
  ];
}

function actionsIn(sentence: string, { positions = [], labels = [] }: RuleContext): RuleAction[] {
  const text = sentence.replace(SUBJECT, " ").replace(BODY, " ");
  const taker = HAND_TO.exec(text)?.[1]?.toLowerCase() ?? "";
  // One name can contain another: 客服主管 also includes 客服. The longest name that matches wins.
  const position = positions
    .filter(({ id, name_zh }) => taker.includes(id) || taker.includes(name_zh.toLowerCase()))
    .sort((a, b) => b.name_zh.length - a.name_zh.length)[0];
  const label = LABEL.exec(text);
  const labelName = label && quotedIn(label);
  const record = RECORD.exec(text);
  const actions: (RuleAction | "" | null | undefined)[] = [
    position && { type: "hand_to", position_id: position.id },
    labelName && { type: "label", label: labels.find(({ name_zh }) => name_zh === labelName)?.id ?? labelName },
    record && { type: "record", sink_name: quotedIn(record) },
    ...PLAIN_ACTIONS.filter(([pattern]) => pattern.test(text)).map(([, action]) => action),
  ];
  // Patterns that found nothing left null, undefined or an empty string in the list, and these
  // drop out here.
  return actions.flatMap((action) => action || []);
}

function quotedIn([, quoted, bare]: RegExpExecArray): string {
  return quoted ?? bare ?? "";
}
