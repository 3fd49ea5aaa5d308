/*
 * Loads a knowledge pack into the card store, one entry at a time. The pack is parsed completely
 * before anything is written, and then each entry is compared with the stored cards of the same
 * pack and file key. New or changed entries become proposals, which are activated at once unless a
 * person has to decide.
 */
import { setImmediate } from "node:timers/promises";
import type { Clock } from "@plenvaro/core";
import { type FactCard, isCommitmentCard, isPolicyCard } from "../../cards/fact-card.ts";
import type { Knowledge } from "../../create-knowledge.ts";
import { type PackFile, unzipFiles } from "../../files/zip.ts";
import { KnowledgeError } from "../../knowledge-error.ts";
import { structuredText } from "../wording.ts";
import { packEntryToCard } from "./pack-cards.ts";
import { type PackManifest, parseKnowledgePack } from "./read-pack.ts";

export type PackInput = { zip: Uint8Array } | { files: PackFile[] };

export interface PackImport {
  imported: number;
  activated: number;
  proposed: number;
  warnings: string[];
  manifest: PackManifest;
}

/**
 * Commitments stay proposed. An entry that is there already adds nothing, and a changed one replaces its earlier card
 * once it is in force, so an import that broke off can simply be repeated.
 */
export async function importKnowledgePack(
  { db, store, recheck }: Knowledge,
  actor: { person_id: string; assignment_id: string },
  input: PackInput,
  { clock }: { clock: Clock },
): Promise<PackImport> {
  const pack = parseKnowledgePack("zip" in input ? unzipFiles(input.zip) : input.files);
  if (!pack.ok) throw new KnowledgeError("invalid_input", `${pack.code}：${pack.message}`);
  const context = { owner: actor.person_id, scope: [], created_by_id: actor.assignment_id, at: clock.now() };
  // Proposed cards are included, so repeating an import doesn't propose a waiting entry again.
  const stored = Map.groupBy(store.listUnchecked({ domain: "knowledge", status: ["proposed", "active"] }), entryKeyOf);
  const counts = { activated: 0, proposed: 0 };

  for (const entry of pack.entries) {
    const proposal = packEntryToCard(entry, context);
    const earlier = stored.get(entryKeyOf(proposal)) ?? [];
    // One earlier card with the same hash is enough. The entry then appears in none of the counts.
    if (earlier.some(({ source_content_hash }) => source_content_hash === entry.content_hash)) continue;
    // For a new entry this is false, and spreading false adds no field.
    const supersedes = earlier.length > 0 && { supersedes: earlier.map(({ id }) => id) };
    // Proposal, activation and retirement of the replaced cards succeed or fail together. Entries
    // done before a failure stay stored, as each has its own transaction.
    db.transaction(() => {
      const card = store.propose({ ...proposal, structured: { ...proposal.structured, ...supersedes } });
      // Taking a policy out of force is a person's decision too.
      const waits = isCommitmentCard(card) || earlier.some(isPolicyCard);
      // A waiting card records what it supersedes, but the earlier cards aren't retired here.
      if (!waits) recheck.retireSupersededBy(store.activate(card.id, card.owner, { by_agent: true }), card.owner);
      counts[waits ? "proposed" : "activated"] += 1;
    });
    // Gives the event loop a turn between entries, so that a large pack doesn't block other work.
    await setImmediate();
  }
  return { imported: counts.activated + counts.proposed, ...counts, warnings: pack.warnings, manifest: pack.manifest };
}

function entryKeyOf(card: Pick<FactCard, "structured">): string {
  // The key leaves out the content, so a changed file still finds its earlier card.
  return [structuredText(card, "pack_slug"), structuredText(card, "file_key")].join("\0");
}
