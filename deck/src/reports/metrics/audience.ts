/*
 * Counts and sums posts, mentions and attributed results for the social, kol and pr sources. Dated
 * records go through day indexes, and small factories turn a function over one record into the
 * `valueIn` of a metric. The kol figures are totals over all rows, so they are read through
 * `latest` instead. Where the social or mention data can't answer for a window, the metric is
 * undefined, not a low number.
 */
import { knowsMentions } from "../../blocks/queries/pr.ts";
import { impressionsOf } from "../../blocks/queries/social.ts";
import type { QueryContext } from "../../blocks/query-context.ts";
import type { DeckMention } from "../../blocks/sections/pr.ts";
import type { SocialPostFigures } from "../../blocks/sections/social.ts";
import { DAY, type TimeWindow } from "../../blocks/windows.ts";
import { dayIndex, parseTime } from "../day-index.ts";
import { sumOfReported } from "../report-values.ts";
import { todayOf } from "../report-windows.ts";
import { metricsOf } from "./metric.ts";

/** How far back the social section reaches. */
const SOCIAL_DAYS = 30;

/**
 * A record without a time gets NaN, which keeps it out of every window.
 */
const publishedAt = ({ published_at }: { published_at?: string }) => parseTime(published_at);

export const socialPostsWithin = dayIndex(({ social }) => social?.performance, publishedAt);
export const ownPostsWithin = dayIndex(({ pr }) => pr?.posts, publishedAt);

/** What is said about a competitor or the trade is watched too, and is no mention of the brand. */
export const mentionsWithin = dayIndex(
  ({ pr }) => pr?.mentions.filter(({ group = "own" }) => group === "own"),
  publishedAt,
);

function sumOverPosts(amountOf: (post: SocialPostFigures) => number | undefined) {
  // A window that starts 31 days before today gives undefined even if it ends yesterday, since its
  // sum would lack a day. One that starts exactly 30 days before is still summed.
  return (context: QueryContext, window: TimeWindow) =>
    window.from < todayOf(context) - SOCIAL_DAYS * DAY
      ? undefined
      : sumOfReported(socialPostsWithin(context, window), amountOf);
}

function countMentions(counts: (mention: DeckMention) => boolean) {
  // Undefined means that mentions aren't known. 0 means that they are, and that none in the window
  // passed `counts`.
  return (context: QueryContext, window: TimeWindow) =>
    knowsMentions(context) ? mentionsWithin(context, window).filter(counts).length : undefined;
}

/**
 * Adds up one column over all rows, whatever the window. It gives no `previous`, so these metrics
 * have nothing to be compared with.
 */
function attributed(figure: "orders" | "clicks") {
  return ({ kol }: QueryContext) => ({
    value: kol?.attribution && sumOfReported(kol.attribution, (row) => row[figure]),
  });
}

/**
 * Pairs of key and metric, which the metric table spreads into its map. For engagement, a post
 * with 3 likes and no comment count gives 3, one with only 4 comments gives 4, and one with
 * neither stays unreported.
 */
export const AUDIENCE_METRICS = [
  ...metricsOf("social", {
    social_impressions: { label: "社媒曝光", format: "count", valueIn: sumOverPosts(impressionsOf) },
    social_posts: { label: "发帖数", format: "count", valueIn: sumOverPosts(() => 1) },
    social_engagement: {
      label: "赞和评论",
      format: "count",
      valueIn: sumOverPosts(({ likes, comments }) => (likes === undefined ? comments : likes + (comments ?? 0))),
    },
    new_followers: { label: "新增关注", format: "count", valueIn: sumOverPosts((post) => post.new_followers) },
  }),
  ...metricsOf("kol", {
    kol_orders: { label: "红人累计带来的订单", format: "count", latest: attributed("orders") },
    kol_clicks: { label: "红人链接的累计点击", format: "count", latest: attributed("clicks") },
  }),
  ...metricsOf("pr", {
    mentions: { label: "品牌提及", format: "count", valueIn: countMentions(() => true) },
    negative_mentions: {
      label: "负面提及",
      format: "count",
      valueIn: countMentions(({ sentiment }) => sentiment === "negative"),
    },
    own_posts: {
      label: "我们的回帖",
      format: "count",
      valueIn: (context, window) => ownPostsWithin(context, window).length,
    },
  }),
];
