import { anyOf, inOrder } from "../any-of.ts";

export type ClaimKind = "card" | "sent" | "published" | "saved" | "scheduled" | "changed";

export interface ClaimRule {
  claim: ClaimKind;
  re: RegExp;
  /** A negation before the words doesn't cancel the claim. */
  anyBefore?: true;
  /** It says that the turn waits for the approval of a card about money. */
  wait?: true;
}

const iHave = (done: RegExp): RegExp =>
  inOrder(/\bI(?:['’]ve| have)? (?:just |already |now |successfully |(?:gone|went) ahead and )?/, done);

/**
 * How an agent says that it has done something. What others did ("订单已发货", "the order was shipped") is reported
 * all day from read-only tools, so the phrasings name the agent or the things that only it handles.
 */
export const CLAIMS: readonly ClaimRule[] = [
  {
    claim: "card",
    wait: true,
    anyBefore: true,
    re: anyOf(
      /等待?[^，,。]{0,8}(?:预算|花费|费用|扣费|付费|积分|付款|退款)[^，,。]{0,4}卡片?(?:获批|批准|批了|批下来|通过)/,
      /\bwaiting (?:for|on) .{0,24}\b(?:budget|spend(?:ing)?|payment|credits?|cost|refund) card\b/,
    ),
  },
  {
    claim: "card",
    re: anyOf(
      /已经?(?:[帮给为替][你您])?(?:重新)?出了?卡|出卡了(?!才)|出好卡|出了\s?[一两二三四五几\d]{0,2}\s?张?(?:审批|确认|草稿|回复)?卡(?![顿住的])/,
      /(?:已经?(?:[帮给为替][你您])?(?:生成|创建|提交|建好|做好|发起)了?|(?:生成|创建|提交|建|做)好?了)[^，,。]{0,8}(?:审批卡|确认卡|草稿卡|卡片|张卡)/,
      /(?<![行用品员惠显网值])卡片?(?:已经?(?:出|生成|创建|提交|建好|做好|放)|出好?了(?!问题|点)|建好了)|卡片?正?在?等[你您](?:确认|审批|批|过目)/,
      /已经?放[到进在][^，,。]{0,4}卡片?[里上]|已经?[^。]{0,16}等[你您](?:审批|批准)/,
      /(?:审批|确认|草稿)卡已经?发给[你您]|做成了?卡片了/,
      /已经?(?:提交|送去?|放[进到入])[你您]?(?:审批|待审)|(?:[请去][你您]?|[你您]可以)在卡片?上(?:点|确认|批准|审批)/,
      iHave(
        /(?:created|made|raised|added|prepared|staged|submitted|queued|put up) (?:an?|the|two|three|\d{1,2}) (?:(?:new|approval|draft|review|reply) ){0,2}cards?\b/,
      ),
      /\b(?:the|an?|your) (?:(?:approval|draft|review) )?card (?:is (?:now )?(?:ready|waiting|pending|awaiting)(?! (?:at|to ship)\b)|has been (?:created|raised|submitted))\b/,
      /\bdraft is (?:now )?(?:waiting for|awaiting|pending) (?:your )?approval\b|^card (?:created|raised)\b/,
      /(?:\bis|['’]s) (?:now )?(?:waiting for|ready for|awaiting) your approval\b|\bon a card for you to approve\b/,
      /\bI(?:['’]ve| have)? (?:submitted|staged|queued|sent) .{0,30}\bfor (?:your )?approval\b/,
    ),
  },
  {
    claim: "sent",
    re: anyOf(
      /(?:^|(?<=[，,：:\s])|我|[帮给为替][你您])已经?(?:[帮给为替][你您])?(?:把[^，,。]{1,16})?(?:发送|发出|发给|回复了?(?=[他她对客给了]))(?![的：:]|\s?\d)/,
      /我发给[^，,。]{1,8}了|已经?给[^，,。]{1,8}[发回]了|已经?[帮替][你您]发到/,
      /(?:邮件|消息|私信|回复|回信)(?:已经?(?:成功)?(?:发送|发出|发给)|发(?:出去)?了|发送成功)|^发出去了/,
      iHave(/(?:sent|emailed|replied|messaged|forwarded)\b(?! no(?:thing|ne)?\b|.{0,30}\bfor (?:your )?approval)/),
      /\b(?:the|your) (?:e-?mail|mail|message|reply) has (?:been sent|gone out)\b|^(?:e-?mail|message|reply) sent[.!]|^sent (?:it|the)\b/,
    ),
  },
  {
    claim: "published",
    re: anyOf(
      /(?:^|(?<=[，,：:\s])|我)已经?(?:[帮给为替][你您])?(?:发布(?![的：:]|\s?\d)|发帖|上架(?!的))|(?:帖子|文章|评论)(?:已经?发[布出]|发出去了|发布成功)/,
      iHave(/(?:published|posted)\b|\b(?:the|your) post (?:is now live|has been published)\b/),
    ),
  },
  {
    claim: "saved",
    re: anyOf(
      /已经?(?:[帮给为替][你您])?(?:把[^，,。]{1,16})?(?:保存|写入|写进|存入|存进|存到|录入|登记|加进|导入)(?![的过])/,
      iHave(
        /(?:saved|imported|(?:added|written|wrote) .{0,30}\b(?:in)?to the (?:sheet|table|doc(?:ument)?|library))\b/,
      ),
    ),
  },
  {
    claim: "scheduled",
    re: anyOf(
      /已经?(?:[帮给为替][你您])?(?:设置|设|创建|建|安排)好?了?[^，,。]{0,10}(?:提醒|定时)|(?:提醒|定时任务)已?经?(?:设好|建好|设置好)/,
      iHave(/(?:scheduled|set (?:up )?(?:an?|the) (?:\w{1,10} )?(?:reminder|schedule))\b/),
    ),
  },
  {
    claim: "changed",
    re: anyOf(
      /(?:我已经?|已经?[帮给为替][你您])(?:把[^，,。]{1,16})?(?:退款|暂停|下架|调价|改价|调高|调低|取消订单)/,
      iHave(
        /(?:refunded|(?:paused|cancell?ed|changed|updated|raised|lowered) the (?:\w{1,10} )?(?:campaign|order|price|budget|bid|listing))\b/,
      ),
    ),
  },
];

export const CLAUSE_SEP = /[，,；;：:—]|但是?|不过|\b(?:but|and|so)\b/i;

/** In the clause before the words: they are denied, only planned, or somebody else's. */
export const NOT_A_CLAIM_BEFORE = anyOf(
  /没(?!问题|错)|未(?!读)|不(?!错|过|少|用担心)|无法|(?<![特分区个性级类])别|(?<![需主重摘])要(?!求)|准备(?!好)|打算|即将|将要|就[能会去]|可以|这就|马上/,
  /之前|此前|上次|上一轮|昨天|上周|对方|(?:客户|他|她)(?:说|称|表示|$)/,
  /\b(?:not|no(?! problem| worries)|never|unable|yesterday|earlier|previously|says?|said)\b|n['’]t\b/,
);

/** Anywhere before the words: they hang on a condition. */
export const CONDITIONAL_BEFORE = anyOf(
  /如果|要是|假如|一旦|只要|若是?[你您]|的话|(?:确认|批准|同意|点头)[了之以]?后[，,]?\s?(?:我|就|才|再|$)/,
  /\b(?:if|once|when(?! I \w{1,12}ed\b)|unless|as soon as|after you)\b/,
);

/** The write tools whose card is about money. */
export const MONEY_CARD_TOOL =
  /refund|budget|bid|price|discount|pay|spend|purchase|credit|service_order|(?:^|[._])ads?_|generate_image|request_design/i;

export const SAY_DO_RETRACTION = "更正：这一轮其实没有出卡，也没有东西在等你确认。";

/** Stands for the claimed words when the claim is a view that imitates a card. */
export const FORM_DRAFT_SAID = "用表单画了一张草稿卡";
