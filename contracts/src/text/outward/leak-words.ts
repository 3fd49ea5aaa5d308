import { anyOf } from "../any-of.ts";

/** What the brand's people may note about a recipient, with the name by which a finding calls it. */
export const INTERNAL_KIND_NAMES = {
  tag: "内部标签",
  label: "内部标签",
  note: "内部备注",
  status: "内部记录的往来状态",
  reason: "内部的筛选理由",
  score: "内部打分",
  campaign: "活动的内部名",
} as const;

/** Phrasings that give the sorting away even when they quote no internal text. The first that matches counts. */
export const LEAK_PHRASES: readonly { kind: string; message: string; pattern: RegExp }[] = [
  {
    kind: "test_marker",
    message: "带着测试标记",
    pattern: anyOf(
      /[[(【] ?(?:test(?:ing)?|测试|内部|internal|do not send|勿发) ?[\])】]|^(?:test|测试) ?:/,
      /\bthis is (?:just |only )?a test(?: (?:e-?mail|mail|message|send|post)\b|[.!]?$)|\blorem ipsum\b/,
      /\byou(?:['’]re| are) (?:in|on|part of) (?:our|the|an?) (?:a\/b test|(?:test|control) (?:group|batch|segment|list))\b/,
      /(?:这|此)[是为](?:一[封条个])?测试(?:邮件|消息|信)|测试(?:红人|达人|名单|批次)/,
    ),
  },
  {
    kind: "classification",
    message: "让对方看出自己被分了类、打了标签",
    pattern: anyOf(
      /\b(?:(?:labell?ed|classified|categori[sz]ed|flagged|marked|segmented|graded|tagged) you|you(?:['’]re| are| were| have been|['’]ve been) (?:labell?ed|classified|categori[sz]ed|flagged|marked|segmented|graded|tagged)) as\b/,
      /\bour (?:internal|crm) (?:notes?|tags?|labels?|ratings?|scores?|scoring)\b|\binternal note ?:/,
      /\b(?:tier[ -][1-3abc]|(?:high|low)[ -](?:value|priority|intent)) (?:leads?|prospects?|creators?|influencers?)\b/,
      /[把将][您你](?:标记|标注|归类|分类|划分|归|划|列|评)[为成入到]|[您你]已?被[^,。]{0,6}(?:标记|标注|归类|分类|划分|列|评)[为成入]/,
      /给[您你]打[了的上]{0,2}标签|内部(?:标签|备注|评级|评分|打分)|[a-d] ?[类级](?:客户|红人|达人|线索)|[高低](?:价值|意向)(?:客户|线索|红人|达人)/,
    ),
  },
  {
    kind: "score",
    message: "让对方看出自己被打了分",
    pattern: anyOf(
      /\b(?:lead|fit|match|priority|relevance|creator|influencer) score\b|\bwe (?:scored|rated|ranked) (?:you|your (?:channel|profile|account))\b/,
      /\byou scored \d.{0,24}\bour (?:system|model|screening|scoring)\b/,
      /(?:匹配度?|契合度|意向|线索)(?:评分|得分|分数)|给[您你](?:的(?:账号|频道))?打了? ?\d{1,3} ?分|[您你][^,。]{0,8}系统[里中]的?(?:评分|得分)/,
    ),
  },
];
