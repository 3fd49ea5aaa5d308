import type { FollowedCards } from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";
import { actingFor } from "../index.ts";
import { createReasonJudge, type JudgeInput } from "./reason-judge.ts";

/** The most urgent of the person's cards of that kind. */
const POOL_SIZE = 200;
/** The person waits for the answer to their decision. */
const JUDGE_DEADLINE_MS = 15_000;

export type FollowDecision = (
  leader: ApprovalItem,
  decision: Pick<JudgeInput, "action" | "reason">,
) => Promise<FollowedCards | undefined>;

export async function createFollowing(brand: Brand): Promise<FollowDecision> {
  const { cards } = brand;
  const brandModels = await brand.use(models);

  const judge = createReasonJudge({
    complete({ leader }) {
      const complete = brandModels.modelFunction();
      const actor = leader.decision && actingFor(brand, leader.decision.by, leader.role_id);
      if (!complete || !actor) return undefined;
      const meta = { ...actor, run_id: `same_reason_${leader.id}`, purpose: "judge" };
      const signal = AbortSignal.any([brand.disposal, AbortSignal.timeout(JUDGE_DEADLINE_MS)]);
      return async (content) =>
        (await complete({ messages: [{ role: "user", content }], temperature: 0, meta, signal })).text;
    },
  });

  return async (leader, { action, reason }) => {
    const { id: leader_id, kind, role_id, decision } = leader;
    if (!decision) return undefined;
    const { by, via } = decision;
    const pool = cards
      .getMany(cards.idsOf({ person_id: by, order: "queue", kind, role_id, limit: POOL_SIZE }))
      .filter(({ routing }) => (routing.assignee ?? by) === by);
    const covered = new Set((await judge({ leader, pool, reason, action })).map(({ id }) => id));
    // The person may have taken their decision back while the model was judging.
    if (cards.get(leader_id)?.decision?.action !== action) return undefined;

    const decided: ApprovalItem[] = [];
    for (const { id, deliveries } of pool.filter((card) => covered.has(card.id))) {
      // The token is that of the version that was judged.
      const decision_token = deliveries.findLast(({ to, status }) => to === by && status === "sent")?.decision_token;
      if (decision_token === undefined) continue;
      try {
        decided.push(await cards.decide(id, by, { action, reason, via, decision_token, followed: { leader_id } }));
      } catch {
        // It has been decided or rewritten meanwhile, or is not this person's to decide: it stays as it is.
      }
    }
    if (decided.length === 0) return undefined;
    return { leader_id, ids: decided.map(({ id }) => id), titles: decided.map(({ title }) => title) };
  };
}
