/*
 * Sets how many tokens and tool calls a run may use. `estimateBatchItems` reads from a brief how
 * many things are to be worked through, and `runBudgetCaps` takes such a number as `batchItems`
 * and raises the tool calls for it. The token limit doesn't grow with the batch.
 */
import type { RunBudget } from "@plenvaro/contracts/runs";

export interface BudgetInput {
  themeRun?: boolean;
  /** The person has let the run use their computer. */
  granted?: boolean;
  browsing?: boolean;
  batchItems?: number;
}

const THEME_BUDGET: RunBudget = { max_tokens: 800_000, max_tool_calls: 60, max_turns: 40 };
const GRANTED = { tokens: 600_000, calls: 40, batchLeast: 50, batchMost: 60 };
const BROWSING = { tokens: 400_000, calls: 30, batchLeast: 48, batchMost: 60 };
const PLAIN = { tokens: 300_000, calls: 12, batchLeast: 28, batchMost: 50 };
const CALLS_PER_ITEM = 2;

/**
 * The lookbehind lets a match start only at a number's first digit, so a long run of digits isn't
 * tried again from each one.
 */
const COUNTED = /(?<!\d)(\d+)\s*[条行篇个位封家项]/g;
const LINK = /https?:\/\/[^\s)）]+/gi;
const TABLE_HOSTS = [
  "feishu.cn",
  "larksuite.com",
  "larkoffice.com",
  "docs.qq.com",
  "alidocs.dingtalk.com",
  "docs.dingtalk.com",
  "doc.weixin.qq.com",
];
const TABLE_PATH = /^\/(?:base|sheets|wiki|doc|sheet)\/./;
const BATCH_CUE = /批量|逐条|逐行|整张表|全部行|所有行|按这张表|照这张表|每一行/;
const SMALLEST_BATCH = 3;
const ROWS_OF_UNSEEN_TABLE = 8;

export function runBudgetCaps({ themeRun, granted, browsing, batchItems = 0 }: BudgetInput): RunBudget {
  // A copy, so that a caller can't change the shared constant.
  if (themeRun) return { ...THEME_BUDGET };
  const { tokens, calls, batchLeast, batchMost } = granted ? GRANTED : browsing ? BROWSING : PLAIN;
  const items = Number.isFinite(batchItems) ? Math.floor(batchItems) : 0;
  // For a plain run, 3 items give 12 + 6 = 18, raised to 28. 10 items give 32, and 30 items give
  // 72, cut to 50.
  const forBatch = Math.min(batchMost, Math.max(batchLeast, calls + CALLS_PER_ITEM * items));
  return { max_tokens: tokens, max_tool_calls: items > 0 ? forBatch : calls };
}

/** How many things a brief asks to be worked through. 0 when it is no batch. */
export function estimateBatchItems(brief: string): number {
  // The largest count holds and not the sum: "5条" and "8篇" give 8.
  const counted = brief.matchAll(COUNTED).reduce((most, [, digits]) => Math.max(most, Number(digits)), 0);
  const links = brief.match(LINK) ?? [];
  // Digits too long for a number become Infinity, which `runBudgetCaps` would take as no batch at
  // all.
  const named = Math.min(Math.max(counted, links.length), Number.MAX_SAFE_INTEGER);
  if (BATCH_CUE.test(brief) || links.some(isTableLink)) return Math.max(named, ROWS_OF_UNSEEN_TABLE);
  return named < SMALLEST_BATCH ? 0 : named;
}

function isTableLink(link: string): boolean {
  const address = URL.parse(link);
  if (!address || !TABLE_PATH.test(address.pathname)) return false;
  // The dot in front lets subdomains in, but not a longer name that merely ends the same way.
  return TABLE_HOSTS.some((host) => address.hostname === host || address.hostname.endsWith(`.${host}`));
}
