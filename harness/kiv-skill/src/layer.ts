/*
 * Holds the skills and providers contributed at one level and works out which candidate wins each
 * name there. Runtime skills are wrapped as candidates, so that they compete with listed ones and
 * are loaded through the same get call. Providers are asked one after another; one that fails is
 * skipped with a warning and makes the result incomplete.
 */
import { errorChain } from "@quorvane-ai/kiv-llm";
import { NamedEntries } from "@quorvane-ai/kiv-scope";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import {
  BUNDLED_SKILL_RANK,
  type SkillCandidate,
  type SkillDefinition,
  type SkillObservation,
  type SkillProvider,
  type SkillView,
  toSummary,
} from "./skill.ts";
import { readListing } from "./validate.ts";

export const RUNTIME_PROVIDER = "runtime";
const RUNTIME_RANK = 0;

/** A candidate with the provider that answers for it. */
export interface IndexedCandidate {
  readonly candidate: SkillCandidate;
  readonly provider: Pick<SkillProvider, "get">;
}

/**
 * The locator of a runtime skill is the definition itself, so loading just hands it back.
 */
const runtimeProvider: IndexedCandidate["provider"] = { get: ({ locator }) => locator as SkillDefinition };

/** What one scope, or everybody, has contributed. */
export class SkillLayer {
  readonly providers: NamedEntries<SkillProvider>;
  readonly runtime = new Map<string, SkillDefinition>();

  constructor(isGlobal: boolean) {
    const place = isGlobal ? "" : " in this scope";
    this.providers = new NamedEntries(
      (name) => new Error(`a skill provider named "${name}" is already registered${place}`),
    );
  }

  isEmpty(): boolean {
    return this.providers.isEmpty() && this.runtime.size === 0;
  }

  /** The winner of each name: the lowest rank, then the earliest provider, then the first in its list. */
  async collect(
    view: SkillView,
    warn: (text: string) => void,
  ): Promise<{ winners: Map<string, IndexedCandidate>; complete: boolean }> {
    // Runtime skills go in first. The sort is stable, so at equal rank they beat what providers
    // list: a provider's candidate of rank 0 loses to a runtime skill of rank 0.
    const indexed = Array.from(this.runtime.values(), indexRuntimeSkill);
    let complete = true;
    for (const { value: provider } of this.providers.values()) {
      const observation = await observe(provider, view, warn);
      complete &&= observation.complete;
      for (const candidate of observation.candidates) indexed.push({ candidate, provider });
    }
    const winners = new Map<string, IndexedCandidate>();
    for (const entry of indexed.toSorted((a, b) => a.candidate.rank - b.candidate.rank)) {
      const { name, source } = entry.candidate;
      if (!winners.has(name)) winners.set(name, entry);
      else warn(`skill "${name}" from ${source} ignored because a higher-priority skill already exists`);
    }
    return { winners, complete };
  }
}

function indexRuntimeSkill(skill: SkillDefinition): IndexedCandidate {
  // A bundled runtime skill gets 1000 instead of 0, so a provider's candidate of rank 5 beats it
  // but loses to other runtime skills.
  const rank = skill.source === "bundled" ? BUNDLED_SKILL_RANK : RUNTIME_RANK;
  return { candidate: { ...toSummary(skill), rank, locator: skill }, provider: runtimeProvider };
}

async function observe(
  provider: SkillProvider,
  view: SkillView,
  warn: (text: string) => void,
): Promise<SkillObservation> {
  let listing: unknown;
  try {
    // The call is made inside the try, so a provider that throws at once is treated like one whose
    // promise rejects.
    listing = await waitFor(Promise.resolve(provider.list(view)), view.signal);
  } catch (error) {
    // If the caller has given up, its reason is thrown on; otherwise the abort would be logged as
    // the provider's failure.
    view.signal?.throwIfAborted();
    warn(`skill provider "${provider.name}" skipped: ${errorChain(error)}`);
    return { candidates: [], complete: false };
  }
  // Outside the try on purpose of control flow: a malformed listing rejects the whole collection,
  // where a failed call just skips the provider.
  return readListing(listing, provider.name);
}
