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

/** Runs at most `width` tasks at a time, first come first served. None starts inside the call that queues it. */
export function limiter(width: number): <Result>(task: () => Promise<Result>) => Promise<Result> {
  const waiting: (() => void)[] = [];
  let free = width;
  return async (task) => {
    const turn = Promise.withResolvers<void>();
    if (free > 0) {
      free -= 1;
      turn.resolve();
    } else {
      waiting.push(turn.resolve);
    }
    await turn.promise;
    try {
      return await task();
    } finally {
      const next = waiting.shift();
      if (next === undefined) free += 1;
      else next();
    }
  };
}
