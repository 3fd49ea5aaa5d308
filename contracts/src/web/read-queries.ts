import { isFiniteNumber, recordOf, textOf } from "../text/lenient.ts";

export const LOWERCASE_FIELDS: ReadonlySet<string> = new Set(["usernames", "handle", "hashtag", "domain", "language"]);
export const UPPERCASE_FIELDS: ReadonlySet<string> = new Set(["asin", "asins", "country", "marketplace", "currency"]);

/** One field of a data read in the form in which it is compared, so that two spellings are one query. */
export function tidy(name: string, value: string): string {
  let text = textOf(value).trim();
  if (name === "usernames") text = text.replace(/^@+/, "");
  if (name === "subreddit") text = bareSubreddit(text).toLowerCase();
  if (LOWERCASE_FIELDS.has(name)) text = text.toLowerCase();
  return UPPERCASE_FIELDS.has(name) ? text.toUpperCase() : text;
}

export function bareSubreddit(name: string): string {
  return name.replace(/^\/?r\//i, "");
}

/** Reads through the browser are made with the brand's own account, which Reddit blocks when it reads like a robot. */
export interface RedditBrowserReadLimits {
  min_interval_seconds: number;
  max_pages_per_hour: number;
  max_pages_per_day: number;
}

type Limit = keyof RedditBrowserReadLimits;

export const DEFAULT_REDDIT_BROWSER_READ_LIMITS: Readonly<RedditBrowserReadLimits> = {
  min_interval_seconds: 20,
  max_pages_per_hour: 30,
  max_pages_per_day: 200,
};

export const REDDIT_BROWSER_READ_LIMIT_BOUNDS: Readonly<Record<Limit, { min: number; max: number }>> = {
  min_interval_seconds: { min: 5, max: 600 },
  max_pages_per_hour: { min: 1, max: 120 },
  max_pages_per_day: { min: 1, max: 1_000 },
};

export function clampRedditBrowserReadLimits(raw: unknown): RedditBrowserReadLimits {
  const limits = { ...DEFAULT_REDDIT_BROWSER_READ_LIMITS };
  for (const key of Object.keys(REDDIT_BROWSER_READ_LIMIT_BOUNDS) as Limit[]) {
    const value = recordOf(raw)[key];
    const { min, max } = REDDIT_BROWSER_READ_LIMIT_BOUNDS[key];
    if (isFiniteNumber(value)) limits[key] = Math.min(max, Math.max(min, Math.floor(value)));
  }
  return limits;
}
