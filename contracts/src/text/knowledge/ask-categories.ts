import { textOf, textsOf } from "../lenient.ts";

/** The built-in categories of a question that an agent asks a colleague. Routing rules store these names. */
export const GAP_ASK_CATEGORIES = ["产品", "价格", "库存", "物流", "售后", "付款", "合作", "合规", "其他"] as const;

export type GapAskCategory = (typeof GAP_ASK_CATEGORIES)[number];

/** The first match counts, so the narrow subjects stand before "产品", which nearly every question mentions. */
export const CATEGORY_WORDS: readonly (readonly [GapAskCategory, RegExp])[] = [
  [
    "售后",
    /售后|退[货款换]|换货|保修|质保|维修|投诉|\b(?:after[\s_-]?sales?|returns?|refunds?|warranty|repairs?|complaints?)/i,
  ],
  ["物流", /物流|发货|快递|配送|运费|运输|清关|关税|时效|\b(?:ship|deliver|logistics|tracking|customs\b|freight)/i],
  ["库存", /库存|现货|缺货|补货|到货|\b(?:stock|restock|inventory|availability)/i],
  ["付款", /付款|支付|发票|账期|账单|财务|\b(?:payment|invoic|billing)/i],
  ["价格", /价格|报价|定价|折扣|优惠|促销|多少钱|\b(?:pric(?:e|ing)|discount|coupon|promo|quot(?:e|ation))/i],
  ["合作", /合作|代理|经销|批发|红人|达人|商务|\b(?:partner|wholesale|distribut|collab|influencer|affiliate)/i],
  ["合规", /合规|法务|法律|认证|隐私|资质|\b(?:complian|legal|certif|privacy|regulat)/i],
  [
    "产品",
    /产品|商品|规格|参数|尺[寸码]|材质|功能|兼容|使用|安装|\b(?:product|spec(?:s|ifications?)?\b|siz(?:e|ing)|material|feature|compatib|usage)/i,
  ],
  ["其他", /^(?:其它|other|others|misc)$/i],
];

/** The known category that a free text means. `custom` are the brand's own, which are returned as it stored them. */
export function normalizeAskCategory(
  raw: string | null | undefined,
  custom: readonly string[] = [],
): string | undefined {
  const written = textOf(raw).trim();
  const lower = written.toLowerCase();
  if (lower === "" || lower === "general") return undefined;
  return (
    GAP_ASK_CATEGORIES.find((category) => category === written) ??
    textsOf(custom).find((category) => category.trim().toLowerCase() === lower) ??
    CATEGORY_WORDS.find(([, words]) => words.test(written))?.[0]
  );
}
