/*
 * Asks the cloud's directory of creators and reshapes its loose JSON into the API's rows and
 * audits. The client knows only paths: the `call` it is given does the sending, and adds
 * DIRECTORY_PATH and the caller. Fields are read leniently, so a missing figure gets a default or
 * is left out instead of failing the whole answer.
 */
import type { CreatorAudit, CreatorQuery, CreatorRow, Directory } from "@plenvaro/api/routes/cloud/creators";
import { numberOf, recordOf, recordsOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { CloudAnswer } from "./cloud-answer.ts";

/** On the cloud. */
export const DIRECTORY_PATH = "/v1/kol/public";
/**
 * Stands in when an audit gives no figure, so the health score starts from 50.
 */
const UNKNOWN_AUTHENTICITY = 0.5;
const POINTS_PER_RISK = 10;

/**
 * A flag that isn't listed here still reaches the findings, by its raw name.
 */
const RISKS: ReadonlyMap<string, string> = new Map([
  ["follower_spike", "粉丝数短时间里涨得不正常。"],
  ["low_engagement", "互动比同量级的人低很多。"],
  ["repeated_comments", "评论里有很多重复的话。"],
]);

export interface KolPublicClient {
  browse(query: CreatorQuery): Promise<Directory<{ rows: CreatorRow[] }>>;
  audit(channel: string, handle: string): Promise<Directory<CreatorAudit>>;
}

/** The cloud's public directory of creators. A call that fails, or gives nothing readable, gives the cloud's answer. */
export function createKolPublicClient(call: (path: string) => Promise<CloudAnswer>): KolPublicClient {
  return {
    async browse({ channel, q, category, followers_band, limit }) {
      const query = new URLSearchParams();
      if (channel !== undefined) query.set("channel", channel);
      // An empty search text is left out, like a missing one.
      if (q) query.set("q", q);
      if (category !== undefined) query.set("category", category);
      if (followers_band) query.set("min_followers", String(followers_band.min));
      if (limit !== undefined) query.set("limit", String(limit));
      const answer = await call(`/creators${query.size > 0 ? `?${query.toString()}` : ""}`);
      // A success whose body isn't an object counts as a failure too. The spread keeps its status,
      // so `ok: false` can come with a 200.
      if (!answer.ok || !isRecord(answer.data)) return { ...answer, ok: false };
      const { creators, credits } = answer.data;
      return { ok: true, credits_spent: numberOf(credits) ?? 0, data: { rows: recordsOf(creators).map(rowOf) } };
    },
    async audit(channel, handle) {
      // Encoding keeps a handle with a slash or question mark within its own path segment.
      const answer = await call(`/creators/${encodeURIComponent(channel)}/${encodeURIComponent(handle)}/audit`);
      if (!answer.ok || !isRecord(answer.data)) return { ...answer, ok: false };
      const report = answer.data;
      const risks = textsOf(report.risk_flags);
      const authenticity = numberOf(report.follower_authenticity) ?? UNKNOWN_AUTHENTICITY;
      // An authenticity of 0.82 with two flags gives 82 - 20 = 62. With no figure and six flags it
      // is 50 - 60 = -10, which is clamped to 0 below.
      const health = Math.round(authenticity * 100) - POINTS_PER_RISK * risks.length;
      const benchmark = numberOf(recordOf(report.benchmark).p50_engagement_rate);
      const sample_size = numberOf(report.sample_size);
      const data = {
        public_id: `${channel}:${handle}`,
        channel,
        handle,
        health: Math.min(100, Math.max(0, health)),
        // The note says when the sample was too small: a high figure is no passed audit then.
        findings: [textOf(report.note), ...risks.map((risk) => RISKS.get(risk) ?? `有风险：${risk}`)].filter(Boolean),
        ...(benchmark !== undefined && { benchmark_engagement_rate: benchmark }),
        ...(sample_size !== undefined && { sample_size }),
      };
      return { ok: true, credits_spent: numberOf(report.credits) ?? 0, data };
    },
  };
}

function rowOf(entry: Record<string, unknown>): CreatorRow {
  const [channel, handle] = [textOf(entry.channel), textOf(entry.handle)];
  // A metric named here becomes undefined even if the entry holds a number for it, so a
  // placeholder 0 isn't shown as a measured one. Followers get no such check and fall back to 0.
  const missing = textsOf(entry.metrics_missing);
  const metricOf = (name: "posts_30d" | "engagement_rate") =>
    missing.includes(name) ? undefined : numberOf(entry[name]);
  return {
    public_id: `${channel}:${handle}`,
    channel,
    handle,
    followers: numberOf(entry.followers) ?? 0,
    categories: textsOf(entry.categories),
    posts_30d: metricOf("posts_30d"),
    engagement_rate: metricOf("engagement_rate"),
  };
}
