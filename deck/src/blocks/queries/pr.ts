/*
 * Reports what is said in public: figures on mentions of the brand, a table of mentions and a
 * table of posts. The figures keep to the brand's own group, while the mention table shows each
 * group and labels it. Both are wary of an empty result: the figures count as unavailable and the
 * table gets a footer when the watch has yet to pull anything in.
 */
import { cutCharacters } from "@plenvaro/contracts/text";
import { pointsOf, ratioFrom, scalarFrom } from "../figures.ts";
import { numberColumn, type Row, type TablePayload, textColumn } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";
import type { DeckMention, MonitorSummary } from "../sections/pr.ts";
import { inWindow, type RangeWindows } from "../windows.ts";
import { dayCell, MAX_ROWS, newestFirst, query, type QueryDef } from "./query.ts";
import { EXTERNAL_POST_WORDS, GROUP_WORDS, MENTION_STATUS_WORDS, SENTIMENT_WORDS, word } from "./words.ts";

/**
 * Caps the names only, not the count: with five failures the footer says 5 and names three.
 */
const MAX_NAMED_FAILURES = 3;
const TITLE_CHARACTERS = 80;

const publishedAt = ({ published_at }: DeckMention) => published_at;

/** Says so where an empty table could be taken for "nobody mentions us". */
export function monitorFooter(monitor: MonitorSummary | undefined, rows: readonly Row[]): string | undefined {
  // The order of the checks matters. Having no sources at all is told first, then sources that
  // have never been pulled, and only then single failures, so the footer gives the most basic
  // reason.
  if (!monitor) return undefined;
  if (monitor.total === 0) {
    // With rows to show, the table can't be mistaken for silence, so no hint is needed.
    return rows.length === 0 ? "还没有监控源：跟我说「帮我盯一下」，我先列一份要建的 Google 提醒。" : undefined;
  }
  if (!monitor.pulled_ever) return "监控源还没拉成过一次——这张表空着不等于没人提。";
  if (monitor.failed === 0) return undefined;
  const names = monitor.failures.slice(0, MAX_NAMED_FAILURES).map(({ label }) => `「${label}」`);
  return `${monitor.failed} 条监控源这次没拉到（${names.join("、")}），那几块没有数，不等于没人提。`;
}

/**
 * A mention without a group counts as the brand's own, the same default as in `ofTheBrand`; the
 * two must agree, or a row would be labelled differently from how it is counted.
 */
export function groupWord({ group = "own", competitor }: Pick<DeckMention, "group" | "competitor">): string {
  return competitor ? `${word(GROUP_WORDS, group)} · ${competitor}` : word(GROUP_WORDS, group);
}

/** The watch also finds what is said of competitors and of the trade. */
function ofTheBrand({ pr }: QueryContext): DeckMention[] {
  return (pr?.mentions ?? []).filter(({ group = "own" }) => group === "own");
}

/** Until the watch has pulled once, having no mentions doesn't mean that there were none. */
export function knowsMentions({ pr }: QueryContext): boolean {
  // Only an explicit false leads on to the second check. Missing data passes the first one, so
  // `pr` surely exists by the time its mentions are read. A watch that was never pulled still
  // passes if mentions are there.
  return pr?.monitor?.pulled_ever !== false || pr.mentions.length > 0;
}

function mentionFigure(name: string, run: QueryDef<"scalar">["run"]): QueryDef {
  // Adds `available` on top of `query`, which doesn't set it. `runQuery` asks it before the figure
  // is worked out.
  return { ...query(name, "pr", "scalar", run), available: knowsMentions };
}

function mentionTable({ pr }: QueryContext, { current }: RangeWindows): TablePayload {
  // Keeps to the current window; a mention whose date can't be parsed reaches `inWindow` as NaN.
  const published = (pr?.mentions ?? []).filter((mention) => inWindow(Date.parse(publishedAt(mention)), current));
  const rows = newestFirst(published, publishedAt)
    .slice(0, MAX_ROWS)
    .map((mention) => ({
      title: cutCharacters(mention.title ?? mention.text ?? "", TITLE_CHARACTERS),
      url: mention.url ?? "",
      origin: mention.origin,
      group: groupWord(mention),
      sentiment: word(SENTIMENT_WORDS, mention.sentiment ?? ""),
      status: word(MENTION_STATUS_WORDS, mention.status ?? "new"),
      published_at: dayCell(mention.published_at),
    }));
  // Gets the rows left after the window filter, so "empty" here means empty for the chosen range.
  const text = monitorFooter(pr?.monitor, rows);
  return {
    columns: [
      textColumn("title", "说了什么"),
      textColumn("origin", "在哪儿"),
      textColumn("group", "说的是谁"),
      textColumn("sentiment", "态度"),
      textColumn("status", "状态"),
      textColumn("published_at", "日期"),
    ],
    rows,
    ...(text !== undefined && { footer: { text } }),
  };
}

/**
 * A post without a publishing time is dated `now` for sorting alone, which puts it ahead of those
 * published earlier.
 */
function postTable({ pr, now }: QueryContext): TablePayload {
  // What is not out yet comes first.
  const posts = newestFirst(pr?.posts ?? [], ({ published_at = now }) => published_at);
  return {
    columns: [
      textColumn("excerpt", "帖子"),
      textColumn("venue", "发在哪儿"),
      textColumn("status", "状态"),
      numberColumn("score", "赞", "count"),
      numberColumn("replies", "回复", "count"),
    ],
    rows: posts.slice(0, MAX_ROWS).map(({ excerpt, venue, status = "", url = "", score, replies }) => ({
      excerpt,
      venue,
      url,
      status: word(EXTERNAL_POST_WORDS, status),
      score: score ?? "",
      replies: replies ?? "",
    })),
  };
}

export const PR_QUERIES: readonly QueryDef[] = [
  mentionFigure("pr.mention_count", (ctx, windows) => scalarFrom(pointsOf(ofTheBrand(ctx), publishedAt), windows)),
  mentionFigure("pr.negative_share", (ctx, windows) => {
    const mentions = ofTheBrand(ctx);
    // Mentions with no sentiment stay in the total but not here, so the share is one of all brand
    // mentions, not of the judged ones.
    const negative = mentions.filter(({ sentiment }) => sentiment === "negative");
    return ratioFrom(pointsOf(negative, publishedAt), pointsOf(mentions, publishedAt), windows);
  }),
  query("pr.mentions", "pr", "table", mentionTable),
  query("pr.external_posts", "pr", "table", postTable),
];
