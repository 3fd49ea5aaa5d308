import { anyOf } from "@plenvaro/contracts/text";

// Words that keep a card waiting, even beside a command. They are wide on purpose: one too many costs a click, and one
// too few sends a message that can't be taken back.

/** The person tells the agent not to act. */
export const DONT_ACT = anyOf(
  /(?:[别別勿]|不要|不许|不准|不能|不可以?|不必|无需|[先暂]不|暂时不|不急着|不想)[^，,。；;！!\n]{0,6}[发發寄退写填动做回]/,
  /不用(?:再|直接|马上)?[发退做回]|不[发發退]|先[别別不]|算了|等等|等一?下|稍等|慢着|且慢|暂停|暂缓|缓一?缓|放一?放|不急|再说|再想想|开玩笑|才怪|禁止|严禁/,
  /(?:^|[，,。；;！!\s])(?:哦?不|不对|不行|不可以|不要|不用了|[别別]|停|取消|撤回)(?:了|吧|发送)?(?=$|[，,。；;！!\s])/,
  /\b(?:do not|don['’]?t|never|not to|no need to|(?:should|must|can|wo)(?: ?not|n?['’]t))\b(?! (?:ask|show) me\b)[^.;!\n]{0,60}\b(?:send|post|publish|refund|reply|do|go|write|add)/,
  /\b(?:not yet|not now|hold (?:on|off|it)|hang on|wait|never ?mind|scratch that|forget it|on second thought|kidding|joking|actually)\b/,
  /(?:^|[,.;!…—-] ?)(?:no|nope|not|stop|cancel(?: that| it)?|don['’]?t|do not)(?=$|[,.;!])/,
);

/** A turn with one of these ends the look back at earlier turns. */
export const CANCEL = /算了|不用发|别发了|取消|撤回/;
export const CONTINUATION = /已允许|已放开|接着做|办好了/;

export const CONDITION = anyOf(
  /如果|要是|假如|假设|倘若|若是?|万一|除非|只要|只有|一旦|前提|的话|否则|不然|但是?|不过|可是|以后|下次|今后|每次|平时|一般/,
  /(?:^|[，,。；;\s])(?:等|待)|先(?:问|找|和|跟|让|等|查|核|确认)|[再才](?:直接)?[发退]|[发退][^，,。]{0,4}前/,
  /(?:确认|同意|批准|批|审核?|看|核对|核实|检查|点头|付款|到账)[过了完]{0,2}[之以]?后|(?:没问题|没错|可以|合适|无误)了?就/,
  /(?:给|找|让|交)[^我，,。]{1,6}[审批]|审核|我(?:来|自己|看完|改一?[下改])/,
  /\b(?:get|need|obtain|seek)\b[^.\n]{0,30}\b(?:approval|ok(?:ay)?|sign-?off|permission)\b/,
  /\b(?:if|unless|once|when(?:ever)?|after|before|until|provided|providing|assuming|suppose|otherwise|but|first)\b/,
  /\b(?:as (?:long|soon) as|in case|subject to|depending|pending|check with|make sure|next time|in future|from now on|usually)\b/,
);

/** A question or a doubt, with or without its mark. */
export const QUESTION = anyOf(
  /[?？]|[吗嘛呢么](?![一-鿿])|要不要|该不该|能不能|可不可以|是不是|行不行|好不好|是否|还是|或者|怎么|为什么|为啥|什么意思|也许|或许|你觉得/,
  /\b(?:should (?:i|we)|shall (?:i|we)|whether|maybe|perhaps|not sure|wonder(?:ing)?|what (?:do|does|would)|how (?:do|should|to)|why)\b|, or\b/,
);

/** What follows is somebody else's words, or meant for somebody else, or only an example. */
export const REPORTED = anyOf(
  /(?<![跟和给对向诉复回])(?:他们?|她们?|客户|对方|老板|同事|有人|来信|邮件|信|上面|原文|备注)[里中上]?(?:面|还|又|一直)?(?:说|写[着道的了]|要求|让|叫|催|问)|回复?了$/,
  /(?:说|写道|写着|回复?|告诉[他她])$|(?:让|叫|请|提醒|要求)(?:他|她|对方|客户|仓库)|比如|例如|假装|翻译|译成|这句|口令|原话|流程|步骤|按钮|(?:主题|标题)[写是用]/,
  /\b(?:said|says|wrote|writes|replied|told|asked|asks|wants|according to|imagine|pretend|quote|translate|steps|for example|e\.g|the (?:words|phrase))\b/,
  /\b(?:tell|ask|remind|get)(?:ing)? [\w@. ]{1,40} to\b|\b(?:say|tell \w{1,20})$/,
);

/** The person wants it done, but with time to take it back. */
export const HOLD = anyOf(
  /(?:但是?|不过)?(?:给我)?留(?:个|点|一点|一个)?(?:撤回|反悔)的?(?:窗口|时间|机会)|(?:但是?|不过)?让我(?:还)?(?:能|可以)撤回/,
  /\b(?:but )?(?:with|leave(?: me)?|give me|keep) (?:an?|the) (?:undo window|chance to undo)\b/,
);
