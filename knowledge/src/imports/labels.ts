/*
 * Builds the Chinese texts that people see about imported material: labels for sources, titles for
 * matters, and notes on slow, changed or differently read documents. Names that go through
 * `quoted` are trimmed and held to `TITLE_CHARS`, and `firstTitles` shortens lists of them. A link
 * without a title is described by its host and path alone, with no request made.
 */
import { cutText } from "@plenvaro/contracts/text";
import { isLink } from "./links.ts";

const TITLE_CHARS = 30;
const MOST_TITLES = 3;

const FEISHU_KINDS = new Map([
  ["sheets", "飞书表格"],
  ["base", "多维表格"],
  ["wiki", "飞书知识库页"],
  ["docx", "飞书文档"],
  ["docs", "飞书文档"],
  ["file", "飞书文件"],
]);
const WECOM_HOSTS = new Set(["doc.weixin.qq.com", "page.weixin.qq.com"]);
const SLOW_STEPS = new Map([
  ["extract", "还在抽事实"],
  ["conflict", "还在查矛盾"],
]);

export function sourceLabel(ref: string, title?: string): string {
  if (title?.trim()) return quoted(title);
  // A ref that is no link is shown as a name, without its "upload:" prefix.
  if (!isLink(ref)) return quoted(ref.replace(/^upload:/, ""));
  // `URL.parse` gives null for a malformed link instead of throwing, which leads to the generic
  // label.
  const url = URL.parse(ref);
  return `（${url ? kindOf(url) : "链接"}）`;
}

export function importMatterTitle(input: {
  urls: readonly string[];
  attachments: readonly string[];
  titles?: readonly string[];
  unread?: number;
}): string {
  const { urls, attachments, titles = [], unread = 0 } = input;
  const total = urls.length + attachments.length;
  if (total === 0) return "资料导入知识库（还没给资料）";
  const named = titles.filter((title) => title.trim() !== "");
  // `total` counts everything asked for, not just what has a title: one title out of two sources
  // reads 《A》等 2 份. The unread count appears in this form alone.
  if (named.length > 0)
    return `资料导入知识库：${firstTitles(named, total)}${unread > 0 ? `，${unread} 份没读成` : ""}`;
  if (urls.length === 0 && total <= MOST_TITLES) return `资料导入知识库：${firstTitles(attachments, total)}`;
  return `资料导入知识库（${total} 份资料）`;
}

export function rindleFallbackNote(titles: readonly string[]): string {
  const read = titles.map((title) => `《${title}》`).join("、");
  return `${read}飞书官方接口读不了，这次改用 rindle 读的（只读到页面上的字）；为什么、要不要给官方接口开权限，点上面「查看这批」有说明和教程。`;
}

export function docChangedCardText(docs: readonly { title: string; cards: number }[]) {
  const titles = docs.map(({ title }) => title.trim() || "没起名的资料");
  const cards = docs.reduce((sum, doc) => sum + doc.cards, 0);
  // With no cards affected the whole clause is dropped, so the summary starts at the advice.
  const affected = cards > 0 ? `出自${docs.length > 1 ? "这几份" : "它"}的 ${cards} 条知识可能过时了；` : "";
  return {
    title: `资料更新了：${firstTitles(titles, docs.length)}，要不要按新的重学？`,
    summary: `${affected}没变就确认，变了就按新资料重新导入，拿不准就先别用。`,
  };
}

export function slowText(input: { stage: string; what: string; minutes: number; reason?: string }): string {
  const { stage, what, minutes, reason } = input;
  // `what` is used for the "read" stage alone; a stage that isn't in `SLOW_STEPS` falls back to
  // 还在入库.
  const head = stage === "read" ? `还在读${what}` : (SLOW_STEPS.get(stage) ?? "还在入库");
  return `${head}，这一步已经 ${minutes} 分钟了${reason ? `：${reason}` : ""}。没停，做完会接着往下走，结果记在这里。`;
}

function kindOf({ hostname, pathname }: URL): string {
  // The first segment counts only if a slash follows it: "/docx/abc" gives "docx", while "/docx"
  // gives "".
  const [, first = ""] = /^\/([^/]+)\//.exec(pathname) ?? [];
  if (/feishu|lark/.test(hostname)) return FEISHU_KINDS.get(first) ?? "飞书资料";
  // The added dot lets the bare domain match as well as its subdomains, but not a longer name that
  // merely ends alike.
  if (`.${hostname}`.endsWith(".dingtalk.com")) return pathname.includes("/spreadsheetv2/") ? "钉钉表格" : "钉钉资料";
  if (WECOM_HOSTS.has(hostname)) return first === "sheet" || first === "smartsheet" ? "企业微信表格" : "企业微信文档";
  return `${hostname.replace(/^www\./, "")} 的网页`;
}

function firstTitles(titles: readonly string[], total: number): string {
  const shown = titles.slice(0, MOST_TITLES);
  return shown.map(quoted).join("、") + (total > shown.length ? `等 ${total} 份` : "");
}

function quoted(title: string): string {
  return `《${cutText(title.trim(), TITLE_CHARS)}》`;
}
