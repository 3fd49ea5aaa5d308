import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { JsonFile } from "@plenvaro/core";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import { AUTOMATIC_FEEDBACK } from "../../cards/index.ts";
import { cardRevision } from "../../cards/revision/feature.ts";
import { REPLY_SWEEP_FILE } from "../feature.ts";
import { EMAIL_ACTOR } from "../mail-context.ts";
import { humanTouched, threadOfCard, waitingReplyCards } from "./reply-card.ts";

/** A release whose drafts are so much better that the waiting ones are worth writing again changes this. */
const DRAFTING_VERSION = "1";
const UPGRADE_ASK = `${AUTOMATIC_FEEDBACK}起草的办法改进了。照现在的办法把这一稿重写一遍：意思不变，不加新的承诺。`;
const STALE_AFTER_MS = 2 * DAY_MS;
/** Each rewrite is a call of the model, and the beat waits for it. */
const MOST_REWRITES = 3;

const UpgradeRewriteState = z.object({
  version: z.string(),
  started_at: z.iso.datetime(),
  done: z.array(z.string()),
  complete: z.boolean(),
});
const SweepState = z.object({ redrafted: z.array(z.string()), upgrade: UpgradeRewriteState.optional() });

type SweepFile = JsonFile<z.infer<typeof SweepState>>;

/**
 * Has the mail replies written again that have waited for days, and those from before an upgrade. A card gets one try of
 * each, which is noted before it starts, and what a person had rewritten is left alone.
 */
export async function sweepStaleReplies(brand: Brand): Promise<void> {
  if (brand.halt.isHalted("model")) return;
  const file: SweepFile = brand.openJsonFile(REPLY_SWEEP_FILE, {
    initial: { redrafted: [] },
    parse: (json) => SweepState.parse(json),
  });
  const candidates = waitingReplyCards(brand).filter(
    (card) => membersOf(card.payload).channel === "email" && threadOfCard(card) !== undefined && !humanTouched(card),
  );
  const used = await redraftStale(brand, file, candidates);
  await upgradeRewrite(brand, file, candidates, MOST_REWRITES - used);
}

async function redraftStale(brand: Brand, file: SweepFile, candidates: ApprovalItem[]): Promise<number> {
  const before_ms = Date.parse(brand.clock.now()) - STALE_AFTER_MS;
  const redrafted = file.read().redrafted.filter((id) => candidates.some((card) => card.id === id));
  const stale = candidates
    .filter(({ id, updated_at }) => Date.parse(updated_at) <= before_ms && !redrafted.includes(id))
    .slice(0, MOST_REWRITES);
  for (const { id } of stale) {
    redrafted.push(id);
    file.write({ ...file.read(), redrafted: [...redrafted] });
    const payload = { approval_item_id: id, result: await rewrite(brand, id) };
    brand.events.append({ type: "message.stale_card_redrafted", actor: EMAIL_ACTOR, payload });
  }
  return stale.length;
}

async function upgradeRewrite(
  brand: Brand,
  file: SweepFile,
  candidates: ApprovalItem[],
  budget: number,
): Promise<void> {
  const save = (upgrade: z.infer<typeof UpgradeRewriteState>) => {
    file.write({ ...file.read(), upgrade });
    return upgrade;
  };
  let state = file.read().upgrade;
  if (state?.version !== DRAFTING_VERSION) {
    // A brand's first sweep follows no upgrade.
    state = save({ version: DRAFTING_VERSION, started_at: brand.clock.now(), done: [], complete: state === undefined });
  }
  if (state.complete) return;
  const { version, started_at, done } = state;
  const old = candidates.filter(
    ({ id, created_at }) => Date.parse(created_at) < Date.parse(started_at) && !done.includes(id),
  );
  for (const { id } of old.slice(0, budget)) {
    state = save({ ...state, done: [...state.done, id] });
    const payload = { approval_item_id: id, version, result: await rewrite(brand, id, UPGRADE_ASK) };
    brand.events.append({ type: "message.card_rewritten_on_upgrade", actor: EMAIL_ACTOR, payload });
  }
  if (old.length <= budget) save({ ...state, done: [], complete: true });
}

/** The card is read again: the rewrites before it took their time. */
async function rewrite(brand: Brand, id: string, instruction?: string): Promise<string> {
  try {
    const card = brand.cards.require(id);
    return humanTouched(card) ? "unsupported" : await (await brand.use(cardRevision)).redraftStale(card, instruction);
  } catch (error) {
    brand.server.report(`redrafting ${id}`, error);
    return "failed";
  }
}
