import { randomInt } from "node:crypto";
import type { Actor } from "@plenvaro/contracts";
import { cutText, EXTERNAL_FENCE, jsonInAnswer } from "@plenvaro/contracts/text";
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import { keywordScore, queryTerms, type Matter, type RecallDocument } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";

export interface RerankCandidate {
  id: string;
  last_activity: string;
  title: string;
  summary: string;
}

/** About as many as the model's message has room for. */
const POOL_SIZE = 30;
const MOST_RECALLED = 10;
const SUMMARY_LENGTH = 160;
const LONGEST_LIST = 8000;

const RERANK_PROMPT =
  "你在帮用户从已归档的对话 / 任务里找回一件。下面每行一件：id | 最后活动日期 | 标题 | 摘要。按和用户描述像的程度从高到低排，只回一个 JSON 数组，元素是 id；完全不像的不要放。不要回别的字。";

/**
 * Keywords pick the candidates, and the latest matters fill the pool up, since a description may share no word with
 * its matter. Without a model's answer the keywords alone decide. `documents` has the latest first.
 */
export async function recall(
  brand: Brand,
  actor: Actor,
  description: string,
  documents: AsyncIterable<RecallDocument>,
): Promise<{ matters: Matter[]; ranked_by: "model" | "keywords" }> {
  const terms = queryTerms(description);
  const scored = await Array.fromAsync(documents, (document) => ({
    matter: document.matter,
    ...keywordScore(terms, document),
  }));
  const best = scored.sort((a, b) => Number(b.strong) - Number(a.strong) || b.score - a.score).slice(0, POOL_SIZE);
  const pool = new Map(best.map(({ matter }) => [matter.id, matter]));
  const ids = pool.size === 0 ? undefined : await rerank(brand, actor, description, [...pool.values()]);
  const ranked = ids ?? best.filter(({ strong }) => strong).map(({ matter }) => matter.id);
  const matters = [...new Set(ranked)].flatMap((id) => pool.get(id) ?? []).slice(0, MOST_RECALLED);
  return { matters, ranked_by: ids ? "model" : "keywords" };
}

export function archiveRerankUser(pool: readonly RerankCandidate[], query: string, today: string): string {
  const oneLine = (text: string) => text.replaceAll(/\s+/g, " ");
  const lines = pool
    .toSorted((a, b) => Number(a.id > b.id) - Number(a.id < b.id))
    .map(({ id, last_activity, title, summary }) =>
      [id, last_activity.slice(0, 10), oneLine(title), cutText(oneLine(summary), SUMMARY_LENGTH)].join(" | "),
    );
  return `${EXTERNAL_FENCE.fencePayload(lines.join("\n"), LONGEST_LIST)}\n\n用户的描述：${query}\n今天：${today}`;
}

/** Nothing without a model, or when it gives no list. */
async function rerank(brand: Brand, actor: Actor, query: string, pool: Matter[]): Promise<string[] | undefined> {
  const ask = (await brand.use(models)).modelFunction();
  if (!ask) return undefined;
  const { person_id, assignment_id = "system", role_id = MEMBER_ROLE_ID } = actor;
  const candidates = pool.map(({ id, title, context }) => ({ id, title, ...context }));
  const run_id = `recall_${randomInt(1e12).toString(36)}`;
  try {
    const { text } = await ask({
      messages: [
        { role: "system", content: RERANK_PROMPT },
        { role: "user", content: archiveRerankUser(candidates, query, brand.clock.now().slice(0, 10)) },
      ],
      meta: { workspace_id: brand.id, person_id, assignment_id, role_id, run_id, purpose: "judge" },
      signal: brand.disposal,
    });
    const ranked = jsonInAnswer(text.slice(text.indexOf("["), text.lastIndexOf("]") + 1));
    return Array.isArray(ranked) ? ranked.filter((id) => typeof id === "string") : undefined;
  } catch {
    // The keywords stand in, and the answer says so. The gateway's events tell of the model's failure.
    return undefined;
  }
}
