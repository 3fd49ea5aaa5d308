import type { WebError, WebSearchResult, WebSource } from "@quorvane-ai/kiv-web";

/** What the backends of one search came to, in the order in which they were asked. */
export interface FanOut {
  /** One for each backend that answered. */
  readonly lists: readonly (readonly WebSource[])[];
  /** The first answer text. */
  readonly content: string | undefined;
  /** Each one's message names its backend. */
  readonly failures: readonly WebError[];
  /** The first failure that is no time-out. */
  readonly hardError: WebError | undefined;
}

/** For a search that its caller has not aborted: a backend that ended as aborted has run out of time. */
export function collectOutcomes(outcomes: readonly PromiseSettledResult<WebSearchResult>[]): FanOut {
  const results = outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? [outcome.value] : []));
  const failures = outcomes.flatMap((outcome) => (outcome.status === "rejected" ? [outcome.reason as WebError] : []));
  return {
    lists: results.map(({ sources }) => sources.filter(({ url }) => /^https?:\/\//i.test(url))),
    content: results.find(({ content }) => content)?.content,
    failures,
    hardError: failures.find(({ code }) => code !== "WEB_ABORTED"),
  };
}
