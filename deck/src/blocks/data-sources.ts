/** Where figures come from, and what each place is called. */
export const SOURCE_LABELS = {
  shop: "店铺后台",
  approvals: "工作队列",
  ga4: "GA4",
  gsc: "Search Console",
  ads: "广告后台",
  csat: "满意度调查",
  email_marketing: "邮件营销后台",
  tracking: "物流追踪",
  reviews: "评价应用",
  ads_meta: "Meta 广告",
  ads_google: "Google Ads",
  ads_tiktok: "TikTok 广告",
  ads_x: "X 广告",
  site: "网站体检",
  social: "社媒账号",
  kol: "红人库",
  pr: "品牌提及与公关",
  design: "设计台",
  amazon: "亚马逊店铺",
  b2b: "B2B 客户库",
} as const;

export type DataSourceId = keyof typeof SOURCE_LABELS;

export const ALL_DATA_SOURCES = Object.keys(SOURCE_LABELS) as readonly DataSourceId[];

/** The cards are the workspace's own, so they need no connection. */
export const ALWAYS_CONNECTED: readonly DataSourceId[] = ["approvals"];

/** The platform's own full report. */
export const SOURCE_REPORT_URLS: Readonly<Partial<Record<DataSourceId, string>>> = {
  shop: "https://admin.shopify.com/",
  ga4: "https://analytics.google.com/",
  gsc: "https://search.google.com/search-console",
  ads_meta: "https://adsmanager.facebook.com/",
  ads_google: "https://ads.google.com/",
  ads_tiktok: "https://ads.tiktok.com/",
  ads_x: "https://ads.x.com/",
  amazon: "https://sellercentral.amazon.com/",
};

/** Sources that nothing can connect yet, with the sentence that says so. */
export const PLANNED_SOURCE_NOTES: Readonly<Partial<Record<DataSourceId, string>>> = {
  reviews: "评价应用还接不上，评分和差评请先到评价应用自己的后台看。",
};

const SOURCES_OF_SERVICE = new Map<string, readonly DataSourceId[]>([
  ["shopify", ["shop"]],
  ["ga4", ["ga4"]],
  ["gsc", ["gsc"]],
  ["meta_ads", ["ads", "ads_meta"]],
  ["google_ads", ["ads", "ads_google"]],
  ["tiktok_ads", ["ads", "ads_tiktok"]],
  ["x_ads", ["ads", "ads_x"]],
  ["amazon", ["amazon"]],
  ...[
    "facebook",
    "instagram",
    "threads",
    "tiktok",
    "youtube",
    "x",
    "linkedin",
    "reddit",
    "discord",
    "telegram",
    "whatsapp",
  ].map((service) => [service, ["social"]] as const),
]);

/** The data sources that a connected service feeds. */
export function dataSourcesOfService(service: string): readonly DataSourceId[] {
  return SOURCES_OF_SERVICE.get(service) ?? [];
}
