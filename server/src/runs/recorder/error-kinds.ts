/**
 * Sorts a call that didn't succeed into one kind, by its status and the wording of its reason, and
 * holds a Chinese label for each kind. The type comes from the array, so a new kind won't compile
 * until it has a label.
 */
export const HARNESS_ERROR_KINDS = [
  "bad_input",
  "blocked",
  "permission",
  "not_found",
  "timeout",
  "upstream",
  "soft_failure",
  "other",
] as const;

export type HarnessErrorKind = (typeof HARNESS_ERROR_KINDS)[number];

export const HARNESS_ERROR_KIND_ZH: Record<HarnessErrorKind, string> = {
  bad_input: "参数不对",
  blocked: "被拦下",
  permission: "没权限",
  not_found: "找不到",
  timeout: "超时",
  upstream: "对方出错",
  soft_failure: "没办成",
  other: "其他",
};

/** The order decides when a reason has the signs of several kinds. */
const SIGNS: readonly (readonly [HarnessErrorKind, RegExp])[] = [
  ["timeout", /timed? ?out|超时/i],
  ["permission", /\b40[13]\b|forbidden|unauthori[sz]ed|权限|无权|授权/i],
  ["not_found", /\b404\b|not.found|不存在|找不到|没有这/i],
  ["bad_input", /\b400\b|invalid|required|参数|缺少|格式/i],
  ["upstream", /\b(?:429|5\d\d)\b|unavailable|ECONN|fetch failed|连不上|不可用/i],
];

/** Of a call that didn't return "ok". */
export function errorKindOf(status: string, reason: string): HarnessErrorKind {
  if (status === "blocked") return "blocked";
  // "401 invalid key" gives permission, because that pattern is tried before bad_input. A reason
  // without signs, even an empty one, gives "other".
  return SIGNS.find(([, signs]) => signs.test(reason))?.[0] ?? "other";
}
