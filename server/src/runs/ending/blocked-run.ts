import type { Actor, ApprovalItem, JsonObject } from "@plenvaro/contracts";
import type { LiveRun } from "../live/live-run.ts";
import { attachCard, tellMatter } from "../live/matter-lines.ts";
import { runPort } from "../run-parts.ts";

/** What a run lacks, and a person has to set up. */
export interface RunBlock {
  /** `reason` says it in words for that person. */
  block: JsonObject & { reason: string };
  /** The connections that are missing. */
  needs: string[];
  /** The settings that are missing. */
  targets: string[];
  /** What the agent gave when it asked: why, suggestions, reasons, changes. */
  asked?: JsonObject;
}

export interface RunBlocked extends RunBlock {
  run_id: string;
  matter_id: string;
  actor: Required<Actor>;
}

export interface SetupAnswer {
  item?: ApprovalItem;
  /** The card is to be shown in the run's matter. */
  attach?: boolean;
}

export async function tellBlocked(run: LiveRun, lack: RunBlock): Promise<void> {
  const { id: run_id, matter, actor, host } = run;
  const asking = runPort(host.brand, "onRunBlocked")?.({ ...lack, run_id, matter_id: matter.id, actor });
  const answer = await asking?.catch((error: unknown) => host.brand.server.report(`a setup card for ${run_id}`, error));
  const card = answer?.item;
  const next = card ? `在「${card.title}」这张卡上办好，就能接着做。` : "办好后点「接着跑」。";
  const blocked = { ...lack.block, ...(card && { card_id: card.id }) };
  tellMatter(run, { kind: "status", text: `卡住了：${lack.block.reason}。${next}`, blocked });
  if (card && answer.attach) attachCard(run, card);
}
