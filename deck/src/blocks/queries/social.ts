/*
 * Declares the figures and tables about social posts. Whatever a query reads first passes through
 * ofChannel, so one query name serves both a single channel's role and a role that sees them all.
 * Single figures go through postFigure, which also decides whether the figure can be given at all.
 */
import { baseRoleId } from "@plenvaro/contracts/team";
import { pointsOf, scalarFrom } from "../figures.ts";
import { numberColumn, textColumn } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";
import type { SocialPostFigures } from "../sections/social.ts";
import { dayCell, MAX_ROWS, newestFirst, query, type QueryDef } from "./query.ts";

/** The role of one channel sees that channel's rows; any other role sees all. */
function ofChannel<T extends { channel: string }>(rows: readonly T[] | undefined, { role_id }: QueryContext): T[] {
  const role = baseRoleId(role_id);
  // With the role "social.instagram" only rows whose channel is "instagram" stay.
  return (rows ?? []).filter(({ channel }) => !role.startsWith("social.") || role === `social.${channel}`);
}

/**
 * A reported 0 stands and does not fall through to `views`. With neither number the result is
 * undefined, which the callers treat in their own ways: 0 in a sum, an empty cell in the table.
 */
export function impressionsOf({ impressions, views }: SocialPostFigures): number | undefined {
  return impressions ?? views;
}

const publishedAt = ({ published_at }: SocialPostFigures) => published_at;

/** A post's figures count on the day it went out. Some platforms don't report them at all. */
function postFigure(name: string, figureOf: (post: SocialPostFigures) => number | undefined): QueryDef {
  const postsOf = (ctx: QueryContext) => ofChannel(ctx.social?.performance, ctx);
  return {
    ...query(name, "social", "scalar", (ctx, windows) =>
      scalarFrom(
        pointsOf(postsOf(ctx), publishedAt, (post) => figureOf(post) ?? 0),
        windows,
      ),
    ),
    // Keeps a sum of zeros from passing for a measured 0. One post with a number, even 0, is
    // enough; with no posts at all the figure stays available.
    available: (ctx) => {
      const posts = postsOf(ctx);
      return posts.length === 0 || posts.some((post) => figureOf(post) !== undefined);
    },
  };
}

/**
 * Scheduled posts are reversed before the cut, so the earliest dates stay when there are too many.
 */
export const SOCIAL_QUERIES: readonly QueryDef[] = [
  postFigure("social.posts", () => 1),
  postFigure("social.impressions", impressionsOf),
  postFigure("social.new_followers", ({ new_followers }) => new_followers),
  query("social.performance", "social", "table", (ctx) => ({
    columns: [
      textColumn("excerpt", "帖子"),
      textColumn("published_at", "发布"),
      numberColumn("impressions", "曝光", "count"),
      numberColumn("likes", "赞", "count"),
      numberColumn("comments", "评论", "count"),
    ],
    rows: newestFirst(ofChannel(ctx.social?.performance, ctx), publishedAt)
      .slice(0, MAX_ROWS)
      .map((post) => ({
        excerpt: post.excerpt,
        channel: post.channel,
        published_at: dayCell(post.published_at),
        impressions: impressionsOf(post) ?? "",
        likes: post.likes ?? "",
        comments: post.comments ?? "",
      })),
  })),
  query("social.scheduled", "social", "table", (ctx) => ({
    columns: [textColumn("excerpt", "帖子"), textColumn("scheduled_at", "定在")],
    rows: newestFirst(ofChannel(ctx.social?.scheduled, ctx), ({ scheduled_at }) => scheduled_at)
      .reverse()
      .slice(0, MAX_ROWS)
      .map(({ excerpt, channel, scheduled_at }) => ({ excerpt, channel, scheduled_at })),
  })),
];
