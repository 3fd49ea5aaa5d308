/*
 * Defines the tool that lists files by glob pattern. A call hands its query to `findFiles` and
 * returns the complete list of paths. Cutting happens later in `globPage`, which the model's text
 * and the client's view each apply to that same list. A list over `globMaxResults` is also handed
 * to the shared `cutResults`, with functions for the whole text and for the text to show once it
 * is saved.
 */
import { defineTool } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import type { SearchConfig } from "./config.ts";
import type { CutResults } from "./cut-results.ts";
import { globPage, globText } from "./glob-page.ts";
import { pathsView, presentView, withComplaint } from "./result-view.ts";

export function globTool(ctx: Context, config: SearchConfig, cutResults: CutResults) {
  const tool = defineTool({
    name: "glob",
    description:
      "Finds files whose paths match a glob pattern, hidden and ignored ones included. " +
      "A pattern without a slash matches names at any depth; one with a slash counts from the working directory, also when path is given. " +
      "The list is sorted by modification time, so a list that is cut shows the oldest files.",
    parameters: {
      pattern: { type: "string", required: true, description: "Such as *.md or src/**/*.{ts,tsx}." },
      path: { type: "string", description: "The directory to search. Default: the working directory." },
    },
    output: {
      schema: {
        type: "object",
        properties: {
          paths: { type: "array", items: { type: "string" }, required: true },
          complaint: { type: "string" },
        },
      },
      render: ({ path }, { paths, complaint }) => [
        { type: "text", text: withComplaint(globText(globPage(paths, path, config)), complaint) },
      ],
      presentationMeta: ({ path }, { paths }) =>
        pathsView(globPage(paths, path, config).items, paths.length, config.searchMetaMaxBytes),
    },
    timeoutMs: config.timeoutMs,
    isConcurrencySafe: () => true,
    presentCall: ({ pattern, path }) => ({
      card: "generic",
      kind: "search",
      title: `Glob ${pattern}${path === undefined ? "" : ` in ${path}`}`,
      rawInput: pattern,
    }),
    presentResult: (_, result) => presentView(result),
    async execute(query, execution) {
      const { findFiles } = await import("./find-files.ts");
      const { found: paths, ...rest } = await findFiles(ctx, query, execution, config);
      // The bound itself still counts as complete: with a maximum of 100, a list of 100 paths
      // isn't added and one of 101 is.
      if (paths.length > config.globMaxResults) {
        cutResults.add(execution, {
          tool,
          // One path per line, without the page's note, and joined only when this function is
          // called.
          wholeText: () => paths.join("\n"),
          shownText: (saved) => withComplaint(globText(globPage(paths, query.path, config), saved), rest.complaint),
        });
      }
      return { paths, ...rest };
    },
  });
  return tool;
}
