import type { Actor } from "@plenvaro/contracts";
import type { Matter } from "@plenvaro/work";
import { z } from "zod";
import { queryLimit, queryText, queryTime } from "../../gateway/query-values.ts";
import type { Route } from "../../gateway/route.ts";
import { LONGEST_LIST, workRoute, type PortOf } from "./work-route.ts";

/** A matter that the actor may not see is not found. Lists have the latest activity first. */
export interface ArchivePort {
  /** What was put away, and what is closed. */
  archived(actor: Actor, filter: ArchiveFilter): Promise<ArchiveItem[]>;
  /** Archived or not. */
  search(actor: Actor, input: Pick<ArchiveFilter, "q" | "limit">): Promise<ArchiveItem[]>;
  /** The likeliest first. */
  recall(actor: Actor, description: string): Promise<{ items: ArchiveItem[]; ranked_by: "model" | "keywords" }>;
  archive(actor: Actor, id: string): { matter: Matter };
  unarchive(actor: Actor, id: string): { matter: Matter };
  seen(actor: Actor, id: string): { ok: true };
}

export interface ArchiveFilter {
  q?: string | undefined;
  /** The position that a matter is filed under, not an assignment. */
  position_id?: string | undefined;
  role_id?: string | undefined;
  /** The last activity lies in [from, to). */
  from?: string | undefined;
  to?: string | undefined;
  limit?: number | undefined;
}

export interface ArchiveItem extends Pick<
  Matter,
  "id" | "kind" | "status" | "title" | "role_id" | "position_template_id" | "archived_at"
> {
  summary: string;
  last_activity: string;
  /** Something has happened since the actor last looked. */
  unread: boolean;
  /** How its latest run ended. "blocked": it stopped to wait for setup. */
  last_run?: "answered" | "failed" | "blocked";
  /** The timeline's words around those of the query. */
  snippet?: string;
}

const RecallBody = z.object({ description: z.string().trim().min(1).max(500) });
const WORDS = "要找的词，空格分开，每个都得有";

export function archiveRoutes(portOf: PortOf<ArchivePort>): Route[] {
  const route = workRoute("archive", portOf);
  const onMatter = (verb: string, operationId: string, summary: string, returns = "{ matter }") =>
    ({ method: "post", path: `/v1/matters/:id/${verb}`, operationId, summary, returns }) as const;
  return [
    route(
      {
        method: "get",
        path: "/v1/work/archive",
        operationId: "listArchivedMatters",
        summary: "我归档的和已经结束的事",
        query: {
          q: WORDS,
          position_id: "只要这个岗位的",
          role_id: "只要这个职责的",
          from: "最后活动不早于",
          to: "最后活动早于",
          limit: "最多几件，默认 50",
        },
        returns: "{ items }",
      },
      async ({ port, actor, context }) => ({
        items: await port.archived(actor, {
          q: queryText(context, "q"),
          position_id: queryText(context, "position_id"),
          role_id: queryText(context, "role_id"),
          from: queryTime(context, "from"),
          to: queryTime(context, "to"),
          limit: queryLimit(context, LONGEST_LIST),
        }),
      }),
    ),
    route(
      {
        method: "get",
        path: "/v1/work/search",
        operationId: "searchMatters",
        summary: "在我看得到的所有事里找",
        query: { q: WORDS, limit: "最多几件，默认 20" },
        returns: "{ items }",
      },
      async ({ port, actor, context }) => ({
        items: await port.search(actor, { q: queryText(context, "q"), limit: queryLimit(context, LONGEST_LIST) }),
      }),
    ),
    route(
      {
        method: "post",
        path: "/v1/work/archive/recall",
        operationId: "recallArchivedMatter",
        summary: "用自己的话描述一件归档的事，把它找回来",
        assignment: true,
        body: RecallBody,
        returns: "{ items, ranked_by: model / keywords }",
      },
      ({ port, actor, input }) => port.recall(actor, input.description),
    ),
    route(onMatter("archive", "archiveMatter", "把一件事归档"), ({ port, actor, id }) => port.archive(actor, id)),
    route(onMatter("unarchive", "unarchiveMatter", "从归档里拿回来"), ({ port, actor, id }) =>
      port.unarchive(actor, id),
    ),
    route(onMatter("seen", "markMatterSeen", "记下我看过了", "{ ok }"), ({ port, actor, id }) => port.seen(actor, id)),
  ];
}
