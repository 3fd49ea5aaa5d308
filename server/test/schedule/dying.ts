/*
 * A feature for testing a crash in the middle of a fire: its handler proposes a card, prints the
 * card's id and kills its own process. A marker file beside the brand's directory lets later fires
 * return normally.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { defineFeature } from "../../src/assembly/feature.ts";
import { addressedToHolder } from "../../src/schedule/holder-card.ts";

/** Its handler raises a card, and at its first fire is killed right after that. */
export const dying = defineFeature({
  name: "dying",
  install: async (brand) => brand,
  handlers: {
    dying: {
      openToPeople: { effect: "writes" },
      async run(brand, { task }) {
        // The key joins the task's id and its fire count. A fire cut short isn't counted, so the
        // retry has the same key, ending in :0 both times.
        const card = await brand.cards.propose({
          ...addressedToHolder(task.owner),
          kind: "digest",
          dedupe_key: `${task.id}:${task.fire_count}`,
          title: "汇总",
          summary: "今天的汇总",
          payload: {},
          proposer: { kind: "system", id: "dying" },
          subject: { object: { type: "scheduled_task", id: task.id } },
        });
        console.log(`raised ${card.id}`);
        const mark = join(brand.directory, "..", "died");
        if (existsSync(mark)) return;
        // The mark must be on disk before the kill, or each new attempt would die as well.
        writeFileSync(mark, "");
        process.kill(process.pid, "SIGKILL");
      },
    },
  },
});
