/**
 * Describes message labels and derives the built-in ones from a single table of names, whose key
 * order sets the order of both exported lists, so moving a row reorders both.
 */
export interface MessageLabel {
  id: string;
  name_zh: string;
  /** A built-in label can't be deleted. */
  builtin: boolean;
}

const BUILTIN_NAMES = {
  orders: "订单物流",
  billing: "账单",
  platform: "平台通知",
  security: "账号安全",
  social_notice: "社媒通知",
  partnership: "合作",
  suppliers: "供应商",
  hiring: "招聘",
  legal: "法务",
  newsletters: "订阅推广",
  personal: "个人",
  suspicious: "可疑",
};

export const BUILTIN_LABEL_ORDER: readonly string[] = Object.keys(BUILTIN_NAMES);

export const BUILTIN_LABELS: readonly MessageLabel[] = Object.entries(BUILTIN_NAMES).map(([id, name_zh]) => ({
  id,
  name_zh,
  builtin: true,
}));
