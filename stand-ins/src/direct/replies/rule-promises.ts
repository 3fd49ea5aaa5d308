import { anyOf, outwardSentences, splitSentences, spokenText } from "@plenvaro/contracts/text";

export const RULE_RETRACTION = "这条规矩还没存成消息规则，以后的来信不会自动照它办。";

const FROM_NOW_ON = /以后|今后|往后|下次|从现在[起开]|from now on|going forward|in (?:the )?future/i;
const INCOMING = /来信|邮件|消息|私信|询盘|[这那][类种][^，,。]{0,4}信|\b(?:e-?mails?|mails?|messages?|inquiries)\b/i;
const ALWAYS = /都|一律|自动|直接|\b(?:always|all|every|automatically)\b/i;
const PROMISES = anyOf(/我(?:都|就|会|将|一律)|都会|会自动|一律/, /\bI(?:['’]ll| will)\b|\bwill (?:be|go)\b/);
/** Offers, conditions and denials only look like promises. */
const NO_PROMISE = anyOf(
  /如果|要是|要不要|可以|建议|不会|没法|无法|还没|[？?]\s*$/,
  /\b(?:if|could|would|cannot|can['’]t|won['’]t|will not)\b/,
);

/** The first sentence of a reply that promises to treat a kind of incoming message in some way from now on. */
export function rulePromiseIn(reply: string): string | undefined {
  return outwardSentences(spokenText(reply)).find(promisesRule);
}

/** Whether a person's words lay down how a kind of incoming message is to be treated from now on. */
export function statesStandingRule(words: string): boolean {
  return outwardSentences(words).some((sentence) => isAboutFutureMessages(sentence) && ALWAYS.test(sentence));
}

/** The reply with one retraction in place of its promises. Code and quotations are not the agent's own words. */
export function retractRulePromises(reply: string): string {
  let fenced = false;
  let retracted = false;
  const withdrawn = (sentence: string): string => {
    if (!promisesRule(sentence)) return sentence;
    const replacement = retracted ? "" : RULE_RETRACTION;
    retracted = true;
    return replacement;
  };
  const lines = reply.split("\n").map((line) => {
    const start = line.trimStart();
    if (start.startsWith("```")) fenced = !fenced;
    else if (!fenced && !start.startsWith(">")) return splitSentences(line).map(withdrawn).join("");
    return line;
  });
  return retracted ? lines.join("\n") : `${reply.trim()}\n\n${RULE_RETRACTION}`;
}

function promisesRule(sentence: string): boolean {
  return isAboutFutureMessages(sentence) && PROMISES.test(sentence) && !NO_PROMISE.test(sentence);
}

function isAboutFutureMessages(sentence: string): boolean {
  return FROM_NOW_ON.test(sentence) && INCOMING.test(sentence);
}
