/*
 * Defines the tool that finds lines by regular expression. A call gets the matches from
 * `findMatches`, and `firstOf` cuts them to the configured number while recording how many there
 * were. Unlike a glob result, the returned value holds just the matches that were kept. The
 * complete ones live on only in the closure given to `cutResults`, which can render them for
 * saving. `grepText` produces both the shown and the saved text.
 */
import type { SpillReference } from "@quorvane-ai/kiv-spill";
import { defineTool, type ValueOf } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import type { SearchConfig } from "./config.ts";
import type { CutResults } from "./cut-results.ts";
import { type Match, matchesView, presentView, withComplaint } from "./result-view.ts";

const RETAINED_MATCHES = {
  type: "object",
  properties: {
    items: {
      type: "array",
      required: true,
      items: {
        type: "object",
        properties: { path: { type: "string" }, lineNumber: { type: "integer" }, line: { type: "string" } },
        required: ["path", "lineNumber", "line"],
      },
    },
    kept: { type: "integer", required: true },
    seen: { type: "integer", required: true },
    truncated: { type: "boolean", required: true },
    complaint: { type: "string" },
  },
} as const;

/**
 * Derived from the schema, so a change there also changes what `firstOf` must return and
 * `grepText` can read.
 */
type RetainedMatches = ValueOf<typeof RETAINED_MATCHES>;

export function grepTool(ctx: Context, config: SearchConfig, cutResults: CutResults) {
  const tool = defineTool({
    name: "grep",
    description:
      "Finds the lines that match a regular expression, in ripgrep's syntax. " +
      "Binary files, hidden files and what ignore files exclude are skipped; name such a file or directory in path to search it.",
    parameters: {
      pattern: { type: "string", required: true, description: "The regular expression. (?i) ignores case." },
      path: { type: "string", description: "The file or directory to search. Default: the working directory." },
      include: {
        type: "string",
        description:
          "One glob that limits the files, such as *.{md,txt}. With a slash it counts from the working directory.",
      },
    },
    output: {
      schema: RETAINED_MATCHES,
      render: (_, retained) => [{ type: "text", text: grepText(retained) }],
      // The total is `seen`, not the number of items, so the view of a cut result is marked as
      // truncated even when all its items fit.
      presentationMeta: (_, { items, seen }) => matchesView(items, seen, config.searchMetaMaxBytes),
    },
    timeoutMs: config.timeoutMs,
    isConcurrencySafe: () => true,
    presentCall: ({ pattern, path, include }) => ({
      card: "generic",
      kind: "search",
      title: `Grep ${pattern}${path === undefined ? "" : ` in ${path}`}${include ? ` (${include})` : ""}`,
      rawInput: pattern,
    }),
    presentResult: (_, result) => presentView(result),
    async execute(query, execution) {
      const { findMatches } = await import("./find-matches.ts");
      const { found, ...rest } = await findMatches(ctx, query, execution, config);
      const retained = { ...firstOf(found, config.grepMaxMatches), ...rest };
      if (retained.truncated) {
        cutResults.add(execution, {
          tool,
          // With the full length as the maximum nothing is cut, so `grepText` takes the branch
          // without a note.
          wholeText: () => grepText({ ...firstOf(found, found.length), ...rest }),
          shownText: (saved) => grepText(retained, saved),
        });
      }
      return retained;
    },
  });
  return tool;
}

/**
 * Keeps the order and takes matches from the front. Three matches with a maximum of 1 give `kept`
 * 1, `seen` 3 and `truncated` true.
 */
function firstOf(matches: readonly Match[], max: number): RetainedMatches {
  const items = matches.slice(0, max);
  return { items, kept: items.length, seen: matches.length, truncated: items.length < matches.length };
}

/**
 * Groups the matches under their paths, in the order in which each path first appears. `saved`
 * matters only for a truncated result, where its absence is reported as a failure to save.
 */
function grepText({ items, kept, seen, truncated, complaint }: RetainedMatches, saved?: SpillReference): string {
  if (seen === 0) return "No matches found";
  const body = Array.from(
    Map.groupBy(items, ({ path }) => path),
    ([path, matches]) => `${path}\n${matches.map(({ lineNumber, line }) => `Line ${lineNumber}: ${line}`).join("\n")}`,
  ).join("\n\n");
  if (!truncated) return withComplaint(`Found ${seen} ${seen === 1 ? "match" : "matches"}\n\n${body}`, complaint);
  const note = saved
    ? `Full grep result stored at: ${saved.locator}. ${saved.retrievalHint}`
    : "The complete result could not be saved; narrow pattern, path, or include to see more.";
  return withComplaint(`Found ${kept} of ${seen} matches\n\n${body}\n\n(${note})`, complaint);
}
