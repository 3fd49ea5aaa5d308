import type { CheckOutcome } from "@plenvaro/api/routes/content/port";
import { type ApprovalItem, isApprovedApproval } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { cloudLinkOf, NOT_LINKED } from "../../assembly/cloud-link.ts";
import type { Position } from "../../organizations/chart/position.ts";
import { organizations } from "../../organizations/feature.ts";
import { chosenOption } from "../cards.ts";
import { logRejected } from "../events.ts";
import { pull } from "../packs.ts";
import { NO_KEYS } from "../settings.ts";
import { applyItems } from "./applications.ts";
import { cloudSourceOf, ensureFile, refreshSummary } from "./cloud.ts";
import type { OfficialContext } from "./context.ts";
import { dropSpentCards, listedOn, setAside, SKIP_OPTION, syncDigestCard } from "./digest-cards.ts";
import { enabledPositions, pendingFor, policyOf } from "./pending.ts";
import { digestEntryOf, reviewBy } from "./review.ts";
import { canApply } from "./rights.ts";

/** Pulls the official content through the brand's link, and applies or cards what is pending for each position. */
export async function checkOfficial(
  official: OfficialContext,
  brand: Brand,
  signal: AbortSignal,
): Promise<CheckOutcome> {
  const { store, settings } = official;
  if (!cloudLinkOf(brand)) return { status: "off", reason: NOT_LINKED };
  if (settings.keys.length === 0) return { status: "off", reason: NO_KEYS };
  await repairIfNeeded(official, brand, signal);
  try {
    await pull(store, cloudSourceOf(brand, settings.channel, signal), { ...settings, now: brand.clock.now() });
  } catch (error) {
    return { status: "failed", ...logRejected(brand, "official", error) };
  }
  await refreshSummary(brand, settings.channel, { force: true });
  return { status: "ok", ...(await evaluate(official, brand)) };
}

async function evaluate(official: OfficialContext, brand: Brand): Promise<{ carded: string[]; applied: string[] }> {
  const positions = enabledPositions(brand);
  const [applied, carded] = [[] as string[], new Set<string>()];
  // First, so that no card lists what another position's policy is about to apply.
  for (const position of positions.filter((held) => policyOf(brand, held) === "auto_clean")) {
    applied.push(...(await applyClean(official, brand, position)));
  }
  for (const position of positions) {
    for (const { id } of await syncDigestCard(official, brand, position)) carded.add(id);
  }
  await dropSpentCards(official, brand);
  await official.conflicts.sync(brand);
  const tagOf = (item_id: string): string => `${brand.id}:${item_id}`;
  return { carded: [...carded].map(tagOf), applied: applied.map(tagOf) };
}

/** One by one, so that an item that fails holds up no other. Gives the ids of those that were applied. */
async function applyClean(official: OfficialContext, brand: Brand, position: Position): Promise<string[]> {
  const review = await reviewBy(official, brand);
  const applied: string[] = [];
  for (const item of pendingFor(official, brand, position)) {
    if (digestEntryOf(review, item).mine === "clash") continue;
    try {
      await applyItems(review, [item]);
      applied.push(item.id);
    } catch (error) {
      logRejected(brand, "official", error);
    }
  }
  return applied;
}

/** Refusing the card is skipping it. What it applied is no longer pending, so hearing of it again changes nothing. */
export async function followDigest(
  official: OfficialContext,
  brand: Brand,
  card: ApprovalItem,
  by: string,
): Promise<void> {
  const position = brand.server.shared(organizations).chartOf(brand.id).positionFor(card.subject.object.id);
  if (!position || !(isApprovedApproval(card) || card.state === "rejected")) return;
  // Anybody who holds the card may refuse it, but that must not keep the updates from those who decide.
  if (card.state === "rejected" && !canApply(brand, position.id, by).ok) return;
  if (card.state === "rejected" || chosenOption(card) === SKIP_OPTION) return setAside(official, brand, position);
  await applyItems(await reviewBy(official, brand, by), listedOn(card, pendingFor(official, brand, position)));
  await dropSpentCards(official, brand);
}

/** After a change of key or damage: downloads what the versions in use, and those before them, have lost. */
export async function repairIfNeeded(
  { store, effects }: OfficialContext,
  brand: Brand,
  signal: AbortSignal,
): Promise<void> {
  if (!cloudLinkOf(brand)) return;
  for (const workspace_id of brand.server.brands.ids()) {
    for (const [item_id, { current, previous }] of Object.entries(store.readWorkspace(workspace_id).items)) {
      const lost = [...(current?.files ?? []), ...(previous?.files ?? [])].filter((file) => !store.hasFile(file));
      for (const file of lost) {
        await ensureFile(store, brand, file, signal).catch((error: unknown) =>
          brand.server.report(`repairing ${item_id}`, error),
        );
      }
      // Also where nothing is lost any more: another item, or another brand's repair, may have brought the files.
      effects.carryOut(workspace_id, item_id);
    }
  }
}
