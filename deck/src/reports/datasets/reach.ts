/*
 * Builds three tables on reach: search terms by clicks, ad platforms by spend, and posts by
 * impressions. Each sorts before it cuts or returns, and answers with a note when there are no
 * rows. Ads and posts are taken from the current window, while search terms come from the context
 * as it holds them.
 */
import { SOURCE_LABELS } from "../../blocks/data-sources.ts";
import { round } from "../../blocks/figures.ts";
import { adsCurrency } from "../../blocks/queries/ads.ts";
import { impressionsOf } from "../../blocks/queries/social.ts";
import type { QueryContext } from "../../blocks/query-context.ts";
import { empty, ok, type BlockResult, type ReportTable } from "../block-result.ts";
import { adsDaysWithin, revenueOf, roasOf, spendOf } from "../metrics/ads.ts";
import { socialPostsWithin } from "../metrics/audience.ts";
import { roundedOrNull } from "../report-values.ts";
import { monthAndDay, type ReportWindows } from "../report-windows.ts";

const MOST_TERMS = 6;
const MOST_POSTS = 5;

export function searchTerms({ search }: QueryContext): BlockResult<ReportTable> {
  // Covers both absent Search Console data and a site still to be picked; one note serves for the
  // two.
  if (search?.gsc === undefined || search.gsc.needs_pick) return empty("Search Console 连上了，先选一下是哪个站点");
  // `toSorted` copies, so the context's own list keeps its order for other readers.
  const terms = search.gsc.queries.toSorted((a, b) => b.clicks - a.clicks).slice(0, MOST_TERMS);
  if (terms.length === 0) return empty("这一段还没有搜索词");
  return ok({
    columns: [
      { key: "query", label: "搜索词" },
      { key: "clicks", label: "点击", align: "right", format: "count" },
      { key: "impressions", label: "展示", align: "right", format: "count" },
      { key: "position", label: "排名", align: "right", format: "position" },
    ],
    rows: terms.map(({ key, clicks, impressions, position }) => ({
      query: key,
      clicks,
      impressions,
      position: round(position, 1),
    })),
  });
}

export function adPlatforms(context: QueryContext, { current }: ReportWindows): BlockResult<ReportTable> {
  // One row for each platform with days in the window; a platform without any is left out.
  const byPlatform = Map.groupBy(adsDaysWithin(context, current), ({ platform }) => platform);
  // Figures are taken over all of a platform's days together. Spend stays a number, which the sort
  // below relies on, while revenue and ROAS may be null.
  const rows = [...byPlatform].map(([platform, days]) => ({
    platform: SOURCE_LABELS[`ads_${platform}`],
    spend: round(spendOf(days), 2),
    revenue: roundedOrNull(revenueOf(days)),
    roas: roundedOrNull(roasOf(days)),
  }));
  if (rows.length === 0) return empty("这一段没有广告花费");
  // One currency serves the whole table, since it stands in the column headings and not in the
  // cells.
  const currency = adsCurrency(context);
  return ok({
    columns: [
      { key: "platform", label: "平台", format: "text" },
      { key: "spend", label: `花费（${currency}）`, align: "right", format: "decimal" },
      { key: "revenue", label: `收入（${currency}）`, align: "right", format: "decimal" },
      { key: "roas", label: "ROAS", align: "right", format: "decimal" },
    ],
    rows: rows.sort((a, b) => b.spend - a.spend),
  });
}

export function topPosts(context: QueryContext, { current }: ReportWindows): BlockResult<ReportTable> {
  // Posts without an impression figure rank as 0 but show null: 500, unknown and 20 come out as
  // 500, 20, null. Sorting goes before the cut, or the best posts could be lost.
  const posts = socialPostsWithin(context, current).toSorted(
    (a, b) => (impressionsOf(b) ?? 0) - (impressionsOf(a) ?? 0),
  );
  if (posts.length === 0) return empty("这一段没有发帖");
  return ok({
    columns: [
      { key: "post", label: "帖子", format: "text" },
      { key: "impressions", label: "曝光", align: "right", format: "count" },
      { key: "likes", label: "赞", align: "right", format: "count" },
      { key: "comments", label: "评论", align: "right", format: "count" },
    ],
    rows: posts.slice(0, MOST_POSTS).map((post) => ({
      post: post.excerpt,
      sub: `${post.channel} · ${monthAndDay(Date.parse(post.published_at), context.tz_offset_minutes)}`,
      impressions: impressionsOf(post) ?? null,
      likes: post.likes ?? null,
      comments: post.comments ?? null,
    })),
  });
}
