import { baseRoleId } from "@plenvaro/contracts/team";

export type DraftChannel = "kol" | "b2b" | "support" | "social" | "assistant" | "other";

/** Where an answer goes. "once": it holds for one draft, and is not kept. */
export type GapStore = "once" | "policy" | "b2b_fact" | "company_profile" | "product";

/** A kind of fact that drafts often lack. */
export interface NeedSpec {
  /** That of a company fact is its key in the profile. */
  key: string;
  /** Finds it in a customer's question, and in a model's words for what it lacks. */
  words: RegExp;
  placeholder: string;
  store: GapStore;
  /** Where people ask for it. Everywhere, when absent. */
  channels?: readonly DraftChannel[];
}

type Row = [key: string, store: GapStore, placeholder: string, words: RegExp, channels?: DraftChannel[]];

/** The first match counts, so a return address is a matter of returns, and not the company's address. */
const ROWS: Row[] = [
  ["warranty", "policy", "如：整机保修 2 年", /保修|质保|\b(?:warranty|guarantee)/i],
  ["returns", "policy", "如：30 天内可退，运费买家承担", /退[货换款]|换货|\b(?:returns?|refunds?|exchanges?)\b/i],
  ["moq", "b2b_fact", "如：500 件起订", /起订|\b(?:moq|minimum order)/i, ["b2b"]],
  ["lead_time", "b2b_fact", "如：收到定金后 25 天", /交期|生产周期|\blead ?time/i, ["b2b"]],
  ["payment_terms", "policy", "如：30% 定金，发货前付清", /付款方式|付款条[件款]|账期|\bpayment (?:terms|methods?)/i],
  ["commission", "policy", "如：成交额的 10%", /佣金|分成|\bcommission/i, ["kol"]],
  ["samples", "policy", "如：样品免费，运费到付", /样品|寄样|\bsamples?\b/i, ["kol", "b2b"]],
  [
    "shipping",
    "policy",
    "如：美国 5–8 个工作日，满 49 美元包邮",
    /运费|包邮|配送|时效|\b(?:shipping|ship to|delivery)\b/i,
  ],
  ["certification", "product", "如：CE、FCC", /认证|\bcertif/i],
  ["size", "product", "如：长 30 cm，重 1.5 kg", /尺[寸码]|重量|\b(?:size|dimensions?|weigh)/i],
  ["material", "product", "如：铝合金", /材质|材料|成分|\b(?:materials?|ingredients?|made of)\b/i],
  ["compatibility", "product", "如：支持 iOS 15 以上", /兼容|适配|\b(?:compatib|works? with)/i],
  ["legal_name", "company_profile", "营业执照上的名称", /公司全称|公司名称|\b(?:company|legal) name/i],
  ["postal_address", "company_profile", "完整的通信地址", /公司地址|办公地址|\b(?:company|office) address/i],
  ["support_phone", "company_profile", "带国家区号", /客服电话|\b(?:support|your) phone/i],
  ["support_email", "company_profile", "如：care@example.com", /客服邮箱|\bsupport e-?mail/i],
  ["website", "company_profile", "如：https://example.com", /官网(?:地址|网址|$)|\byour website/i],
];

export const NEED_SPECS: readonly NeedSpec[] = ROWS.map(([key, store, placeholder, words, channels]) => ({
  key,
  store,
  placeholder,
  words,
  channels,
}));

/** A fact of this one case, which no other customer should be told. */
export const ONE_OFF =
  /[这该本此][个笔位张]?(?:订单|单|包裹|客户|次)|订单(?:号|状态|\s?#?\d)|[运物][单流]单?号|快递单号|#\d|\b(?:this|his|her|their) (?:order|parcel|customer)|\btracking number/i;

export function draftChannelOfRole(role_id: string): DraftChannel {
  if (role_id.startsWith("kol.")) return "kol";
  if (role_id.startsWith("b2b.")) return "b2b";
  if (/support|live-chat/.test(role_id)) return "support";
  if (/social|reddit|community/.test(role_id)) return "social";
  return baseRoleId(role_id) === "common.owner" ? "assistant" : "other";
}
