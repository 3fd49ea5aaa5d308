/*
 * Turns tool names into the short words that a person reads, for one tool or for a list of calls.
 * A name is cut to its bare form, looked up in the table, and otherwise made readable from its own
 * letters, so a tool can be added before it has an entry. The summary of several calls is built on
 * the same lookup, and therefore merges by word and not by name.
 */
import { bareToolName } from "@plenvaro/contracts/runs";

/** What a person is shown in place of a tool's name. */
export const TOOL_WORDS_ZH: Readonly<Record<string, string>> = {
  draft_reply: "起草回信",
  stage_refund: "提请退款",
  read_skill: "读技能手册",
  web_search: "网页搜索",
  web_fetch: "打开网页",
  theme_read_file: "读主题文件",
  propose_message_rule: "提消息规则",
  get_order: "订单",
  list_orders: "订单",
  search_policies: "规矩与政策库",
  search_facts: "知识库",
  get_product: "商品",
  list_threads: "会话记录",
  update_table_records: "改表格记录",
  read_attachment: "读附件",
  list_press_releases: "新闻稿列表",
  draft_press_release: "起草新闻稿",
  list_forum_posts: "论坛帖子列表",
  draft_forum_post: "起草论坛帖",
  query_seo_today: "今日 SEO 数据",
  query_geo_metrics: "AI 回答可见度",
  list_link_records: "外链台账",
  save_link_record: "记外链",
  list_b2b_records: "B2B 记录",
  save_b2b_contacts: "存 B2B 联系人",
  list_design_requests: "设计需求列表",
  get_brand_system: "品牌规范",
  request_design: "提设计需求",
  write_report_to_doc: "写报告到文档",
  set_doc_destination: "设文档去处",
  list_doc_destinations: "文档去处列表",
  remove_doc_destination: "删文档去处",
  request_setup: "请人补设置",
  read_amazon_keywords: "读亚马逊关键词",
  get_amazon_keywords: "关键词池",
  mark_amazon_keyword: "标记关键词",
  read_amazon_listings: "读亚马逊 Listing",
  get_listing_checkup: "Listing 体检",
  set_listing_check_rule: "设体检规则",
  work_overview: "工作总览",
  my_pending_cards: "待批的卡",
  list_my_cards: "卡片列表",
  rewrite_card: "改卡上的稿子",
  restage_card: "重新出卡",
  recent_sent: "最近发出的",
  matter_progress: "事项进展",
  hand_to_position: "交给岗位",
  plan_fanout: "分派计划",
  ask_route_try: "试提问渠道",
  ask_route_save: "存提问渠道",
  note_knowledge_gap: "记知识缺口",
  build_google_alerts: "建 Google 快讯",
  report_google_alerts: "Google 快讯汇报",
  import_knowledge_source: "导入资料",
  tidy_knowledge: "整理知识库",
  learn_support_knowledge: "学客服知识",
  propose_knowledge_toggle: "提请启停知识",
  meeting_read: "读会议记录",
  meeting_search: "搜会议",
  apply_proactive_consensus: "采纳共识",
  decide_proactive_experiment: "定实验去留",
  read_amazon_reviews: "读亚马逊评论",
  read_reddit: "读 Reddit",
  read_youtube_transcript: "读 YouTube 字幕",
  read_webpage: "读网页",
  read_instagram_accounts: "读 Instagram 账号",
  run_terminal: "终端命令",
  read_local_file: "读本机文件",
  find_service: "找服务",
  draft_service_order: "起草服务订单",
};

/** A tool without a word of its own goes by its bare name, with blanks for its underscores. */
export function toolWordZh(name: string): string {
  const bare = bareToolName(name);
  // A plain object inherits keys, so a bare name such as "constructor" would find a function
  // without the own-key check.
  const word = Object.hasOwn(TOOL_WORDS_ZH, bare) ? TOOL_WORDS_ZH[bare] : undefined;
  // Keeps the part after the last "__": a bare name "shop__sync_stock" without an entry shows as
  // "sync stock".
  return word ?? (bare.split("__").at(-1) ?? bare).replaceAll("_", " ");
}

/** The words of some calls, each once, and how many calls they were. */
export function callsInWords(tools: readonly string[]): string {
  // Different tools can share a word. Calls to `get_order`, `list_orders` and `get_order` again
  // read "订单（共 3 次）": one word, but the count takes in every call.
  return `${[...new Set(tools.map(toolWordZh))].join("、")}（共 ${tools.length} 次）`;
}
