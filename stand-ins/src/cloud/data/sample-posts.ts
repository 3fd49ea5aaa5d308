import { DAY_MS } from "@plenvaro/contracts/durations";

const NEWEST_POST_MS = Date.parse("2026-01-15T12:00:00.000Z");

export interface SamplePost {
  post_url: string;
  owner: string;
  timestamp: string;
  caption: string;
  /** -1 where the account hides them. */
  likes: number;
  comments: number;
  type: "Video" | "Image";
  hashtags: string[];
}

/** The same posts each time. "fewposts" or "hidden" in the name gives an account with few posts, or with hidden likes. */
export function sampleIgPosts(username: string, followers: number, seed: number): SamplePost[] {
  return Array.from({ length: username.includes("fewposts") ? 2 : 12 }, (_, place) => ({
    post_url: `https://www.instagram.com/p/${username}${place + 1}/`,
    owner: username,
    timestamp: new Date(NEWEST_POST_MS - 2 * place * DAY_MS).toISOString(),
    caption: `示例帖子 ${place + 1}`,
    likes: username.includes("hidden") ? -1 : Math.round(followers * (0.02 + (seed % 3) / 100)) + 3 * place,
    comments: Math.round(followers * 0.002) + place,
    type: place % 3 === 0 ? "Video" : "Image",
    hashtags: ["示例"],
  }));
}
