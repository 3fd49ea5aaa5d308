/*
 * Gives one brand its view of the shared help library: search, catalogue and articles for the API,
 * a search tool for agents, and the recurring job. The library holds the texts and does the
 * fetching, while the functions here add the brand's signal, its errors and its playbooks. API and
 * tool share one search function, so both get the same length limit.
 */
import { ApiError } from "@plenvaro/api";
import { HELP_KINDS, type HelpPort } from "@plenvaro/api/routes/content/help";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { textOf } from "@plenvaro/contracts/lenient";
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { Brand } from "../../assembly/brand.ts";
import { RELEASE } from "../../assembly/release.ts";
import type { Server } from "../../assembly/server.ts";
import { playbooks } from "../../positions/playbooks/feature.ts";
import { HelpLibrary } from "./library.ts";
import { LONGEST_QUERY, searchPlenvaroHelp } from "./search.ts";
import { loadBundledHelpFiles } from "./shipped.ts";

export interface BrandHelp extends HelpPort {
  /** The job: every brand has one, and they share a fetch. */
  keepUp(signal: AbortSignal): Promise<{ work_done: number }>;
  searchTool(call: ToolCall): ToolResult;
}

const FRESH_MS = HOUR_MS;

export function openHelpLibrary(server: Server, cacheDirectory: string): HelpLibrary {
  const { env, clock, report, brands, startup } = server;
  return new HelpLibrary({
    site: env.PLENVARO_HELP_SITE_URL || undefined,
    bundled: loadBundledHelpFiles(env.PLENVARO_STATIC_DIR),
    cacheDir: server.pathOf(cacheDirectory),
    appVersion: RELEASE,
    clock,
    report,
    // The library serves the whole server and has no workspace of its own, so the event goes to
    // the log of the startup workspace.
    onRefreshed(articles) {
      const { events } = brands.forWorkspace(startup.workspace_id);
      events.append({ type: "help.refreshed", actor: { kind: "system", id: "help" }, payload: { articles } });
    },
  });
}

export function createBrandHelp(brand: Brand, library: HelpLibrary): BrandHelp {
  // Trimmed before it is cut, so that leading blanks don't use up the allowed length.
  const search: HelpPort["search"] = (query, kind) =>
    searchPlenvaroHelp(library, cutText(query.trim(), LONGEST_QUERY), kind);

  return {
    search,
    catalog: (lang) => library.catalog(lang),
    refresh: () => library.refresh(brand.disposal),

    async article(slug, lang, kind) {
      const article = await library.article(slug, lang, kind, brand.disposal);
      if (!article) throw new ApiError("not_found", `没有这篇帮助：${slug}`);
      return article;
    },

    async keepUp(signal) {
      // The first brand whose job runs after an hour fetches. Others join that run or find the
      // library fresh, and go straight on to their own digest.
      const outcome = library.isOlderThan(FRESH_MS) ? await library.refresh(signal) : undefined;
      // A failed fetch is reported and no more: the digest still runs on the articles that are
      // cached.
      if (outcome?.status === "failed") brand.server.report("refreshing the help library", outcome.reason);
      const articles = library.playbooks("zh").map((article) => ({ ...article, summary: article.description }));
      return { work_done: await (await brand.use(playbooks)).digest(articles) };
    },

    searchTool({ input }) {
      const query = textOf(input.query);
      if (query.trim() === "") return { status: "error", reason: "query 不能为空" };
      // A kind that isn't in the list becomes undefined, which searches all kinds instead of
      // failing the call.
      const found = search(
        query,
        HELP_KINDS.find((kind) => kind === input.kind),
      );
      // The site's index is not signed, so its texts are outside text like any other.
      const results = found.results.map(({ title, heading, excerpt, ...hit }) => ({
        ...hit,
        text: EXTERNAL_FENCE.fencePayload([title, heading, excerpt].filter(Boolean).join("\n")),
      }));
      return { status: "ok", data: { ...found, results } };
    },
  };
}
