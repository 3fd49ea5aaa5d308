/*
 * Holds the fixed catalogue of data capabilities and the sentences that tell what a step will cost
 * or has cost. The list is indexed by id once, when the module loads, and both lookups read that
 * index. Nothing here runs a task or enforces a limit; the entries only describe what callers need
 * for that.
 */
import { numberOf } from "../text/lenient.ts";
import { formatCredits } from "./credits.ts";

/** After these a data task of the cloud no longer changes. */
export const DATA_TASK_TERMINAL_STATUSES: readonly string[] = ["succeeded", "cancelled", "failed", "timed_out"];

export const YOUTUBE_CHANNEL_EMAIL_CAPABILITY = "data.youtube.channel_email";

export interface DataInputField {
  name: string;
  label_zh: string;
  kind: "text" | "number" | "texts";
  required?: boolean;
}

/** Data that the cloud sells. A "sync" one answers at once, an "async" one is a task whose items are read page by page. */
export interface DataCapability {
  id: string;
  label_zh: string;
  label_en: string;
  group: string;
  mode: "sync" | "async";
  /** "call", or what is counted. */
  unit: string;
  max_items?: number;
  default_items?: number;
  /** Listed, but not for sale yet. */
  default_off?: boolean;
  input: DataInputField[];
}

/**
 * One object shared by several entries, so a change to it at run time would show in each of them.
 */
const QUERY: DataInputField = { name: "query", label_zh: "要查什么", kind: "text", required: true };
const LIMIT: DataInputField = { name: "limit", label_zh: "最多几条", kind: "number" };

/**
 * The order here is the order in which dataCapabilityIds returns the ids.
 */
const CAPABILITIES: readonly DataCapability[] = [
  {
    id: "leads.companies",
    label_zh: "公司线索",
    label_en: "Company leads",
    group: "leads",
    mode: "async",
    unit: "company",
    max_items: 500,
    default_items: 50,
    input: [QUERY, { name: "countries", label_zh: "国家", kind: "texts" }],
  },
  {
    id: "social.instagram.profiles",
    label_zh: "Instagram 主页资料",
    label_en: "Instagram profiles",
    group: "social",
    mode: "async",
    unit: "profile",
    max_items: 200,
    input: [{ name: "usernames", label_zh: "账号", kind: "texts", required: true }],
  },
  {
    id: YOUTUBE_CHANNEL_EMAIL_CAPABILITY,
    label_zh: "YouTube 频道邮箱",
    label_en: "YouTube channel emails",
    group: "social",
    mode: "async",
    unit: "channel",
    max_items: 100,
    input: [{ name: "channels", label_zh: "频道", kind: "texts", required: true }],
  },
  {
    id: "social.reddit.search",
    label_zh: "Reddit 搜索",
    label_en: "Reddit search",
    group: "social",
    mode: "sync",
    unit: "post",
    max_items: 100,
    default_items: 25,
    input: [QUERY, LIMIT],
  },
  {
    id: "web.company_profile",
    label_zh: "公司网站概况",
    label_en: "Company website profile",
    group: "web",
    mode: "sync",
    unit: "call",
    input: [{ name: "domain", label_zh: "网站", kind: "text", required: true }],
  },
  {
    id: "ai_answer.claude",
    label_zh: "Claude 怎么回答",
    label_en: "Claude's answers",
    group: "search",
    mode: "sync",
    unit: "call",
    default_off: true,
    input: [QUERY],
  },
];

/**
 * Ids must be unique: with a duplicate, the later entry would silently replace the earlier one,
 * though at the earlier one's place.
 */
const BY_ID: ReadonlyMap<string, DataCapability> = new Map(CAPABILITIES.map((entry) => [entry.id, entry]));

/**
 * Gives undefined for an unknown id. Entries marked default_off are found like the others, so a
 * caller that sells must check the flag. The result is the catalogue's own object, not a copy;
 * treat it as read-only.
 */
export function dataCapabilitySpec(id: string): DataCapability | undefined {
  return BY_ID.get(id);
}

export function dataCapabilityIds(): string[] {
  return [...BY_ID.keys()];
}

export function dataEstimateLine(credits: number): string {
  return `这一步约 ${formatCredits(credits)} 积分。`;
}

/**
 * Zero, negative or unreadable amounts all give the sentence that nothing was charged; an amount
 * is named only above zero.
 */
export function dataSpentLine(credits: number): string {
  const spent = numberOf(credits) ?? 0;
  return spent > 0 ? `这一步用了 ${formatCredits(spent)} 积分。` : "这一步没有扣积分。";
}
