/*
 * Keeps each person's picked model in a JSON file, with a note for those whose pick was replaced.
 * A bulk swap writes the note, reading returns it while it is live, and a new pick by the person
 * clears it.
 */
import type { ModelSwap } from "@plenvaro/api";
import type { JsonFile } from "@plenvaro/core";
import { SUBSCRIPTION_CHAT_PROVIDER } from "@plenvaro/kiv-adapter";
import { z } from "zod";
import type { Server } from "../../assembly/server.ts";
import { isSwapLive } from "../catalogue/retired-models.ts";
import { SUBSCRIPTION_CHOICES_FILE } from "../files.ts";
import { withoutEntry } from "../settings/tables.ts";

const Stored = z.object({
  version: z.literal(1),
  chosen: z.record(z.string(), z.string()),
  swapped: z.record(z.string(), z.object({ from: z.string(), to: z.string(), at: z.string() })).optional(),
});
type Stored = z.infer<typeof Stored>;

/** The model that each person has picked in their subscription. */
export class ChosenModels {
  private readonly clock: Server["clock"];
  private readonly file: JsonFile<Stored>;

  constructor(server: Server) {
    this.clock = server.clock;
    this.file = server.openJsonFile<Stored>(SUBSCRIPTION_CHOICES_FILE, {
      initial: { version: 1, chosen: {} },
      parse: (json) => Stored.parse(json),
    });
  }

  of(person_id: string): string | undefined {
    return this.file.read().chosen[keyOf(person_id)];
  }

  choose(person_id: string, model: string): void {
    const { chosen, swapped } = this.file.read();
    // A pick of their own settles the matter, so the note about an earlier swap goes.
    const others = withoutEntry(swapped, keyOf(person_id));
    const remaining = Object.keys(others).length > 0 && { swapped: others };
    this.file.write({ version: 1, chosen: { ...chosen, [keyOf(person_id)]: model }, ...remaining });
  }

  /** Whoever picked a model that is no longer offered gets `to`, and is told of it. */
  swapRetired(offered: readonly string[], to: string): void {
    // Cloned because the loop edits both tables in place, and what `read` returned must stay as it
    // was until the write.
    const { chosen, swapped = {} } = structuredClone(this.file.read());
    // With a and b offered and `to` being a, a pick of c becomes a, noted as from c to a.
    const retired = Object.entries(chosen).filter(([, model]) => !offered.includes(model));
    for (const [key, from] of retired) {
      chosen[key] = to;
      swapped[key] = { from, to, at: this.clock.now() };
    }
    // Nothing is written when every pick is still offered.
    if (retired.length > 0) this.file.write({ version: 1, chosen, swapped });
  }

  retiredSwaps(person_id: string): (ModelSwap & { provider: string })[] {
    const swap = this.file.read().swapped?.[keyOf(person_id)];
    // At most one swap comes back, since a later one overwrites the earlier under the same key.
    return swap && isSwapLive(swap, this.clock.now()) ? [{ ...swap, provider: SUBSCRIPTION_CHAT_PROVIDER }] : [];
  }
}

function keyOf(person_id: string): string {
  return `${person_id}/${SUBSCRIPTION_CHAT_PROVIDER}`;
}
