/*
 * Builds the two public relations blocks: venues ranked by mentions, each with the number of our
 * posts there, and a table of our best-scored posts. Both read the current window and tell a
 * missing data set from an empty period by different notes.
 */
import type { QueryContext } from "../../blocks/query-context.ts";
import { barList, empty, ok, type Bar, type BarList, type BlockResult, type ReportTable } from "../block-result.ts";
import { parseTime } from "../day-index.ts";
import { mentionsWithin, ownPostsWithin } from "../metrics/audience.ts";
import { sumOf } from "../report-values.ts";
import { monthAndDay, type ReportWindows } from "../report-windows.ts";

const MOST_ROWS = 5;
const NO_PR_DATA = empty("这台机器上还没有公关岗位的数据");

/** Where the brand is talked about, and how often it answered there. */
export function mentionVenues(context: QueryContext, { current }: ReportWindows): BlockResult<BarList> {
  if (context.pr === undefined) return NO_PR_DATA;
  const venues = [...Map.groupBy(mentionsWithin(context, current), ({ origin }) => origin)]
    .map(([label, mentions]) => ({ label, value: mentions.length }))
    .sort((a, b) => b.value - a.value);
  const [largest] = venues;
  if (largest === undefined) return empty("这一段没有人提到品牌");

  // Joined by name: a post's `venue` must equal a mention's `origin`. Venues where we posted but
  // nobody mentioned the brand get no bar.
  const replies = Map.groupBy(ownPostsWithin(context, current), ({ venue }) => venue);
  const bars: Bar[] = venues
    .slice(0, MOST_ROWS)
    .map((venue) => ({ ...venue, note: `回 ${replies.get(venue.label)?.length ?? 0}` }));
  // With counts 9, 7, 4, 3, 2, 1, 1 the last two become one bar of 2.
  const rest = sumOf(venues.slice(MOST_ROWS), ({ value }) => value);
  if (rest > 0) bars.push({ label: "其他", value: rest });
  // The largest single venue sets the scale, even if the collected remainder is bigger.
  return ok(barList(bars, "count", largest.value));
}

export function prReplies(context: QueryContext, { current }: ReportWindows): BlockResult<ReportTable> {
  if (context.pr === undefined) return NO_PR_DATA;
  // A missing score ranks as 0 but is shown as null, so unknown isn't passed off as zero.
  const posts = ownPostsWithin(context, current).toSorted((a, b) => (b.score ?? 0) - (a.score ?? 0));
  if (posts.length === 0) return empty("这一段我们还没回帖");
  return ok({
    columns: [
      { key: "post", label: "帖子", format: "text" },
      { key: "score", label: "赞", align: "right", format: "count" },
      { key: "replies", label: "回复", align: "right", format: "count" },
    ],
    rows: posts.slice(0, MOST_ROWS).map(({ excerpt, venue, published_at, score, replies }) => ({
      post: excerpt,
      sub: `${venue} · ${monthAndDay(parseTime(published_at), context.tz_offset_minutes)}`,
      score: score ?? null,
      replies: replies ?? null,
    })),
  });
}
