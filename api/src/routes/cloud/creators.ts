/*
 * Lets a person browse a directory of creators and ask for an audit of one of them, both paid for
 * in credits. The handlers turn query text and path segments into typed arguments, and the port
 * resolved for the actor does the search and the spending. Both answers report credits_spent next
 * to the data, so a caller can show what the request cost.
 */
import type { Actor } from "@plenvaro/contracts";
import { queryLimit, queryText } from "../../gateway/query-values.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

const LARGEST_PAGE = 50;

export interface CreatorQuery {
  channel?: string | undefined;
  q?: string | undefined;
  category?: string | undefined;
  /**
   * An object with a lower bound only; there is no upper one.
   */
  followers_band?: { min: number } | undefined;
  limit?: number | undefined;
}

export interface CreatorRow {
  public_id: string;
  channel: string;
  handle: string;
  followers: number;
  categories: string[];
  /** Absent where nobody has measured it. */
  posts_30d: number | undefined;
  /**
   * Like posts_30d, the key is required but its value may be undefined, so whoever builds a row
   * has to decide on it. Don't read undefined as zero.
   */
  engagement_rate: number | undefined;
}

export interface CreatorAudit {
  /** The channel, a colon and the handle. */
  public_id: string;
  channel: string;
  handle: string;
  /** From 0 to 100. */
  health: number;
  findings: string[];
  benchmark_engagement_rate?: number;
  sample_size?: number;
}

/** A failure is the cloud's own answer. */
export type Directory<Data> =
  | { ok: true; credits_spent: number; data: Data }
  | { ok: false; status: number; code?: string; message?: string; details?: Record<string, unknown> };

export interface CreatorsPort {
  browse(actor: Actor, query: CreatorQuery): Promise<{ credits_spent: number; rows: CreatorRow[] }>;
  /**
   * Channel and handle come as two separate path segments, not as the joined public_id that the
   * audit returns.
   */
  audit(actor: Actor, channel: string, handle: string): Promise<CreatorAudit & { credits_spent: number }>;
}

const humanOnly = "花积分买数据要人来做";

export function creatorRoutes(portOf: (actor: Actor) => Promise<CreatorsPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "cloud");
  const path = "/v1/cloud/creators";
  return [
    forPeople(
      {
        method: "get",
        path,
        operationId: "browseCreators",
        summary: "翻公开的达人名录；有结果才扣积分",
        query: {
          channel: "平台",
          q: "名字里有什么",
          category: "类目",
          min_followers: "至少多少粉丝",
          limit: `最多 ${LARGEST_PAGE}`,
        },
        humanOnly,
        returns: "{ rows, credits_spent }",
      },
      ({ port, actor, context }) => {
        // An absent value becomes NaN and fails the integer test, so no band is sent. "5000" gives
        // { min: 5000 }, while "0", "-3", "12.5" and "many" are dropped without an error and the
        // search runs without a lower bound.
        const min = Number(queryText(context, "min_followers"));
        return port.browse(actor, {
          channel: queryText(context, "channel"),
          q: queryText(context, "q"),
          category: queryText(context, "category"),
          followers_band: Number.isInteger(min) && min > 0 ? { min } : undefined,
          limit: queryLimit(context, LARGEST_PAGE),
        });
      },
    ),
    forPeople(
      {
        method: "get",
        path: `${path}/:channel/:handle/audit`,
        operationId: "auditCreator",
        summary: "看一个达人的数据健康度",
        humanOnly,
        returns: "CreatorAudit & { credits_spent }",
      },
      ({ port, actor, path: segment }) => port.audit(actor, segment("channel"), segment("handle")),
    ),
  ];
}
