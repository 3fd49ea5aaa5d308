import type { Actor, ApprovalItem, JsonObject } from "@plenvaro/contracts";
import type { RunResult } from "@plenvaro/contracts/runs";
import { isSourceFallbackOffText } from "@plenvaro/model-gateway";
import type { LiveRun } from "../live/live-run.ts";
import { attachCard, tellMatter } from "../live/matter-lines.ts";
import { runPort } from "../run-parts.ts";

/** The setting that lets runs go on with cloud credits when the brand's own model sources fail. */
export const MODEL_FALLBACK_SETTING = { id: "model_fallback_cloud", name: "用Plenvaro积分接着做" } as const;

/** What a run lacks, and a person has to set up. */
export interface RunBlock {
  /** `reason` is "needs_setup", "missing_credential" or "missing_connection", and `connections` names what is missing. */
  block: JsonObject & { reason: string; connections: string[] };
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

/** What the run's tools found missing, or the switch that would have let it go on without the brand's own models. */
export function lackOf({ block }: LiveRun, { status, error }: RunResult): RunBlock | undefined {
  if (block || status !== "failed" || !error || !isSourceFallbackOffText(error.message)) return block;
  const { id, name } = MODEL_FALLBACK_SETTING;
  return { block: { reason: "needs_setup", connections: [name] }, needs: [], targets: [id] };
}

function wordsOf({ reason, connections }: RunBlock["block"]): string {
  const names = connections.join("、");
  if (reason === "needs_setup") return `还缺「${names}」`;
  return reason === "missing_credential" ? `${names}要重新授权` : `还没连上${names}`;
}

/** Whoever started the run need not be the one who can help it on. */
function onCard({ title, routing }: ApprovalItem, reader: string, nameOf: (id: string) => string | undefined): string {
  const people = routing.recipients.map(({ person }) => person);
  if (people.includes(reader)) return `在「${title}」这张卡上办好，就能接着做。`;
  return `「${title}」这张卡在${people.flatMap((id) => nameOf(id) ?? []).join("、")}那里，办好就会接着做。`;
}

export async function tellBlocked(run: LiveRun, lack: RunBlock): Promise<void> {
  const { id: run_id, matter, actor, host } = run;
  const { identity } = host.brand.server;
  const asking = runPort(host.brand, "onRunBlocked")?.({ ...lack, run_id, matter_id: matter.id, actor });
  const answer = await asking?.catch((error: unknown) => host.brand.server.report(`a setup card for ${run_id}`, error));
  const card = answer?.item;
  const next = card ? onCard(card, actor.person_id, (id) => identity.getPerson(id)?.name) : "办好后点「接着跑」。";
  const blocked = { ...lack.block, ...(card && { card_id: card.id }) };
  tellMatter(run, { kind: "status", text: `卡住了：${wordsOf(lack.block)}。${next}`, blocked });
  if (card && answer.attach) attachCard(run, card);
}
