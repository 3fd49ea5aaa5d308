/** From a stored code to the word that a table cell shows. */
type WordTable = Readonly<Record<string, string>>;

/** A code that the table lacks is shown as it is stored. */
export function word(table: WordTable, code: string): string {
  // The own-property test keeps a code such as "constructor" from finding what every object
  // inherits. "high" in SEVERITY_WORD gives "高", while "urgent" comes back as "urgent".
  return (Object.hasOwn(table, code) ? table[code] : undefined) ?? code;
}

export const TECH_AREA: WordTable = {
  indexing: "收录",
  canonical: "规范网址",
  redirect: "跳转与死链",
  sitemap: "站点地图",
  hreflang: "hreflang",
  schema: "结构化数据",
  speed: "速度",
  links: "内链",
};

/**
 * Keys are whole role ids, matched exactly.
 */
export const OWNER_WORD: WordTable = {
  "site.shopify-build": "整站搭建",
  "site.shopify-theme": "主题",
  "dtc.seo": "SEO 与 GEO（自己出内链卡）",
};

/**
 * The site queries rank these same three codes in `weight`. A new severity needs a place in both,
 * or it sorts last and shows as its raw code.
 */
export const SEVERITY_WORD: WordTable = { high: "高", medium: "中", low: "低" };

/**
 * Page changes have a scale of their own: "high" is not a code here and would be shown as it is.
 */
export const DRIFT_SEVERITY_WORD: WordTable = { critical: "严重", warning: "注意", info: "知道一下" };

export const DRIFT_PAGE_WORD: WordTable = { home: "首页", product: "商品页", collection: "合集页", article: "文章" };

export const DRIFT_TRIGGER_WORD: WordTable = {
  theme_publish: "主题发布后",
  app_change: "App 装卸后",
  weekly: "例行检查",
  manual: "手动",
};

export const DESIGN_STATUS_ZH: WordTable = {
  queued: "排着队",
  briefed: "出了 brief",
  generating: "正在出图",
  awaiting_pick: "等你挑",
  delivered: "交付了",
  cancelled: "取消了",
};

export const MENTION_STATUS_WORDS: WordTable = {
  new: "刚看到",
  triaged: "判过了",
  routed_to_support: "转给客服了",
  responded: "回过了",
  archived: "归档",
};

export const SENTIMENT_WORDS: WordTable = { negative: "负面", neutral: "中性", positive: "正面" };

export const EXTERNAL_POST_WORDS: WordTable = {
  draft: "草稿",
  approved: "批了，等发",
  published: "发出去了",
  blocked: "版规不让",
  removed: "被删了",
};

export const GROUP_WORDS: WordTable = { own: "自家", competitor: "竞品", industry: "行业", site: "指定网站" };

/**
 * The payment fee has two parts, a percentage and a fixed sum per order, and the labels keep them
 * apart.
 */
export const BREAK_EVEN_FIELD_ZH: WordTable = {
  aov: "客单价",
  gross_margin_pct: "毛利率",
  cogs: "一单货本",
  shipping: "运费",
  payment_fee_pct: "支付手续费 %",
  payment_fee_fixed: "每单固定手续费",
  return_rate_pct: "退货率 %",
  target_profit_pct: "想留的利润 %",
};

export const FATIGUE_SIGNAL_ZH: WordTable = {
  ctr_declining: "点击率连降",
  frequency_rising: "频次在涨",
  long_running: "跑得久",
};

/**
 * "missing" means that the page was read and lacks the claim; "unknown" means that the page could
 * not be fetched.
 */
export const LANDING_VERDICT_ZH: WordTable = {
  ok: "对得上",
  mismatch: "页上写的不一样",
  js_only: "只有开 JS 才看得到",
  missing: "页上没写",
  unknown: "页没抓到",
};
