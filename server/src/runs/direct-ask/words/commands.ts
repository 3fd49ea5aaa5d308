import { anyOf, inOrder } from "@plenvaro/contracts/text";
import type { ActionKind } from "./action-kinds.ts";

// A command is a whole phrase, matched from its first character to its last. So whatever these tables don't know (a
// negation, another subject, a past tense) makes it no command, and the card waits for a click. Every repetition is
// bounded, and every pattern is anchored.

const upTo = (most: number, pattern: RegExp): RegExp => new RegExp(`(?:${pattern.source}){0,${most}}`);
const optional = (pattern: RegExp): RegExp => upTo(1, pattern);

const CLOCK_ZH = /(?:早上|上午|中午|下午|晚上)? ?(?:[\d一二两三四五六七八九十]{1,3} ?[点:](?:半|\d\d)?)? ?/;
const DAY_ZH =
  /今天|今晚|明天|明早|明晚|后天|下?(?:周|星期)[一二三四五六日天]|下周|\d{1,2} ?月 ?\d{1,2} ?[日号]|下午|晚上/;
const TIME_ZH = inOrder(/(?:定在|在|到)?/, DAY_ZH, / ?/, CLOCK_ZH);
const CLOCK_EN = /at \d{1,2}(?::\d\d)? ?(?:am|pm)?/;
const DAY_EN =
  /tomorrow(?: morning| afternoon| evening)?|tonight|next week|(?:on |next )?(?:mon|tues|wednes|thurs|fri|satur|sun)day/;
const TIME_EN = anyOf(inOrder(DAY_EN, optional(inOrder(/ /, CLOCK_EN))), CLOCK_EN);
const DELAY =
  /过?.{1,4}(?:分钟|小时|天|周)[之以]?后|过.{1,4}(?:分钟|小时|天|周|儿)|in .{1,12} (?:minute|hour|day|week)s?/;
/** A time to come. In a command, or as a phrase of its own, it means "not now". */
export const LATER = anyOf(TIME_ZH, inOrder(/\b/, TIME_EN, /\b/));
const VAGUE_TIME = anyOf(
  /晚点|稍后|回头|到时候?|下个?月.{0,6}|月[初中底]|周末|[\d一二两三四五六七八九十]{1,3} ?点半?|.{1,12}(?:(?<![然最])后|的时候)/,
  /later|(?:at|on|by|around|this|next) .{0,20}(?:noon|night|morning|evening|weekend|month|\d(?:st|nd|rd|th))/,
);
export const ONLY_A_TIME = inOrder(/^/, anyOf(TIME_ZH, TIME_EN, DELAY, VAGUE_TIME), /$/);

const LEAD_ZH = anyOf(
  /请你?|麻烦你?|你|[帮替给]我|那就|那|好的?|ok|可以|确认|确定|现在就?|马上|立刻|立即|赶紧|尽快|直接|然后|并且?/,
  /就?(?:按|照)?这[样么]|就?[按照]原样|照|[写改](?:完|好)了?(?:之?后)?就?|不用(?:问我|确认|出卡|审批?|给我看)了?/,
  TIME_ZH,
  / /,
);
const END_ZH = /(?:了?吧|就行了?|就好了?|就可以了?|即可|好了|呗|啊|哈)?/;
const THAT_ZH = /[这那][一两几]?[个封条篇版份笔单行些]|它/;
/** Two or three characters: more would take in the rest of a sentence, as in "发给经理确认". */
const NAME_ZH =
  /(?![他她]|自己|本人|这里|这儿|草稿|对话)[^\s我你您咱俺的了过吗不没别前后时是会要再就谁哪啥审批看]{2,3}/;
/** Somebody else: what one of the two in the conversation sends to the other is only shown. */
const WHOM_ZH = inOrder(/ ?/, anyOf(/[\w.+@/-]{1,64}(?: [a-z]{1,20})?|[他她]们?/, NAME_ZH), / ?/);

const LEAD_EN = /(?:ok(?:ay)?|yes|please|pls|just|now|then|and|so|go ahead(?: and)?|you can) /;
const END_EN = inOrder(
  / /,
  anyOf(
    /now|right (?:now|away)|straight away|immediately|directly|as is|as it is|anyway|please|for me|out|off/,
    TIME_EN,
  ),
);
const NO_NAME_EN =
  /(?!(?:me|us|myself|you|here|no|nobody|nowhere|not|never|later|nothing|yet|only|whom?|drafts?|review|trash)\b)/;
const WHOM_EN = inOrder(/(?:the )?/, NO_NAME_EN, /[\w.+@/-]{1,64}/);
const THING_EN = inOrder(NO_NAME_EN, /[\w#$€£¥.,'▢-]{1,40} /);

function chinese(...command: RegExp[]): RegExp {
  return inOrder(/^/, upTo(5, LEAD_ZH), ...command, END_ZH, /$/);
}

function english(...command: RegExp[]): RegExp {
  return inOrder(/^/, upTo(3, LEAD_EN), ...command, upTo(3, END_EN), /$/);
}

/** After "把" any words may describe the thing. Without it they could as well be a subject, a time or a ban. */
const DESCRIBED_ZH = anyOf(
  /把[^把不没别勿是会要让说谁哪]{0,24}/,
  inOrder(/(?:刚才的?|[写改]好的)?/, optional(THAT_ZH)),
);

/** "把新品那条帖子…", "这封回信直接…": the thing, put before the verb. */
function fronted(nouns: RegExp): RegExp {
  const thing = anyOf(inOrder(/把?/, THAT_ZH), inOrder(DESCRIBED_ZH, nouns));
  return optional(inOrder(thing, /都?/, upTo(3, LEAD_ZH)));
}

/** "it", "the reply", "the spring sale post". */
function object(nouns: RegExp): RegExp {
  const described = inOrder(/(?:the|this|that|an?|your) /, upTo(4, THING_EN), nouns);
  return anyOf(/it|(?:this|that)(?: one)?|them|both/, described);
}

const MAIL_ZH = /邮件|回信|回复|信|草稿/;
const MAIL_EN = /e-?mails?|mails?|reply|replies|message|draft|answer|response/;
const SEND_ZH = anyOf(/发送?(?:出去|出|过去|掉)?/, inOrder(/发送?[给到]/, WHOM_ZH));
/** In "给 Anna 发封邮件说…", where the command ends. */
export const CONTENT_BEGINS =
  /说(?!不定|[过的了])|(?:告诉|通知|问|提醒)(?:一下)?[他她](?![的了])| (?:saying|telling|asking|about|to say|to confirm) /i;
const CONTENT = optional(inOrder(CONTENT_BEGINS, /.{1,200}/));
const POST_ZH = /帖子?|推文|动态|[这那]一?[条篇]/;
const PLACE_ZH = inOrder(/[到在]/, WHOM_ZH, /上?/);
const AMOUNT_ZH = / ?[$€£¥]?\d[\d,.]{0,15} ?(?:美元|美金|欧元|英镑|元|刀|usd|eur|gbp)? ?/;
const PUT_ZH = /(?:写|填|记|登记|加|存|更新|同步)[进到入][^不没别的了]{0,20}/;
const PUT_EN = inOrder(
  /(?:put|add|write|save|enter|log) /,
  upTo(5, THING_EN),
  /(?:in|into|to) the /,
  upTo(3, THING_EN),
);

export const DO: Record<ActionKind, RegExp> = {
  mail: anyOf(
    chinese(fronted(MAIL_ZH), SEND_ZH),
    chinese(/把/, optional(THAT_ZH), optional(MAIL_ZH), /发了/),
    chinese(/可以发了|就?发这一?[封版]/),
    chinese(/发送?/, optional(THAT_ZH), /一?封?(?:邮件|回信)/, optional(inOrder(/给/, WHOM_ZH)), CONTENT),
    chinese(/给/, WHOM_ZH, /(?:直接)?发一?[封个]?(?:邮件|回信|信)/, CONTENT),
    english(/send/, optional(inOrder(/ /, object(MAIL_EN), /(?: out| off)?/, optional(inOrder(/ to /, WHOM_EN))))),
    english(/send (?:an?|the) (?:e-?mail|reply) to /, WHOM_EN, CONTENT),
    english(/send /, WHOM_EN, / (?:an?|the) (?:e-?mail|reply)/, CONTENT),
  ),
  post: anyOf(
    chinese(fronted(POST_ZH), /发布?(?:出去|掉)?/, optional(PLACE_ZH)),
    chinese(/把/, /[^不没别勿是会要让说]{0,24}/, POST_ZH, /发了/),
    chinese(optional(PLACE_ZH), /发布?一?[条篇个]?/, /[^不没别的了前后]{0,12}/, /帖子?|推文|动态/, optional(PLACE_ZH)),
    english(/(?:post|publish) /, object(/posts?|tweets?|draft/), optional(inOrder(/ (?:to|on) /, WHOM_EN))),
  ),
  refund: anyOf(
    chinese(
      optional(anyOf(THAT_ZH, /订单 ?#?[\w-]{1,30} ?/, inOrder(/给/, WHOM_ZH))),
      /(?:直接)?(?:全额)?/,
      anyOf(/退[款钱]/, inOrder(/退款?给?[他她]?/, AMOUNT_ZH)),
      optional(inOrder(/给/, WHOM_ZH)),
    ),
    english(
      /refund/,
      optional(inOrder(/ /, anyOf(/it|him|her|them|(?:this|that|the) (?:order|customer)|order #?[\w-]{1,30}/))),
      /(?: [$€£¥]?\d[\d,.]{0,15}(?: ?(?:usd|eur|gbp|dollars|euros))?| in full)?/,
      /(?: (?:on|for) order #?[\w-]{1,30})?/,
    ),
  ),
  table: anyOf(
    chinese(optional(/把[^不没别勿]{1,30}/), PUT_ZH, /表格?[里中]?/),
    english(PUT_EN, /table|(?:spread)?sheet/),
  ),
  doc: anyOf(chinese(optional(/把[^不没别勿]{1,30}/), PUT_ZH, /文档[里中]?/), english(PUT_EN, /doc|document/)),
};

/** What may follow a command. Anything else could take it back, in words that no table knows. */
export const HARMLESS_AFTER = anyOf(
  /^(?:谢谢你?|多谢|辛苦了?|麻烦了|快点|越快越好|(?:不用|不必|无需|别)再?(?:问我|确认|出卡|审批?|给我看)了?)$/,
  /^(?:thanks?(?: you)?|thx|please|asap|no (?:card|approval|review)(?: needed)?|no need to (?:ask|show) me)$/,
  /^(?:落款|署名)[用写是][\w 一-鿿]{1,12}$|^sign(?:ed| it as) \w{1,20}$/,
);

/** The person points at the thing, which names it as well as a name does. */
export const POINTING = anyOf(THAT_ZH, /[他她]|[就照按]这样|刚才/, /\b(?:it|this|that|him|her)\b/);

const YES = anyOf(
  /好的?|好啊|好吧|行|可以|是的?|对|嗯{1,2}|要|确认|确定|同意|没问题/,
  /ok(?:ay)?|yes|yep|yeah|sure|please|go ahead|do it|confirm(?:ed)?/,
);
/** A bare yes. */
export const AFFIRM = inOrder(/^/, YES, upTo(2, inOrder(/[，, ]{1,2}/, YES)), /[。.!！]?$/);

/** Where a second step begins without a comma: "写封回信然后直接发", "reply to Anna and send it". */
export const NEXT_STEP = /(?=然后|并且|并(?=直接|发)|[写改][完好])| (?=and |then )/i;
/** From here on a phrase says what the message is to say, and "and send it" may belong to that. */
export const DICTATION = anyOf(
  /说|告诉|通知|我们/,
  /\b(?:that|say(?:ing)?|tell(?:ing)?|ask(?:ing)?|know|i|we|they|he|she|will|would|to \w{1,20} (?:the|it|a))\b/,
);
/** After a dictation, a phrase that begins so may be more of it. */
export const GOES_ON = /^(?:and |then |然后|并)/i;
/** Before a colon, the writer dictates. Any other words there may name a speaker, as in a pasted chat. */
export const DICTATES = anyOf(
  inOrder(/(?:^|[，,。] ?)/, upTo(3, LEAD_ZH), /回复|告诉|通知|发给/),
  inOrder(/(?:^|[,.] )/, upTo(3, LEAD_EN), /(?:reply|answer|tell|send)\b/),
);
