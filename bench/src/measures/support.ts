/*
 * Races twenty beats of the support module among 50,000 answered conversations against twenty
 * among 500. Each side has a test server of its own, whose store `beatOver` fills before it
 * returns the function that runs the beats. Both servers belong to the scope that `scoped` hands
 * in.
 */
import { support } from "@plenvaro/server";
import { startTestServer, type Scope } from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

const BEATS = 20;
const OVERDUE = 10;

export const measures: Measure[] = [
  {
    name: "a beat over overdue support mail, 50,000 answered conversations against 500",
    limit: 3,
    prepare: scoped(async (scope) => ({ floor: await beatOver(scope, 500), work: await beatOver(scope, 50_000) })),
  },
];

/** Each beat finds the same few conversations overdue among those that were answered. */
async function beatOver(scope: Scope, answered: number): Promise<() => Promise<void>> {
  const { owner, inside } = await startTestServer(scope);
  const brand = inside.brands.forWorkspace(owner.workspace_id);
  const module = await brand.use(support);
  const { threads } = module;
  const at = brand.clock.now();
  const row = { messages: 2, agent_replies: 1, counted: ["<1@customer.example>", "obx_1"], last_outbound_at: at };
  brand.openStore("support.sqlite").transaction(() => {
    for (let place = 0; place < answered; place += 1) threads.set(`thread_${place}`, row);
  });
  return async () => {
    for (let round = 0; round < BEATS; round += 1) {
      // Puts the same ten keys back before each beat, so that a beat starts with ten waiting
      // conversations whatever the one before did to them. The check below stops a race whose
      // beats miss some.
      for (let place = 0; place < OVERDUE; place += 1) {
        threads.set(`overdue_${place}`, { ...row, waiting: { since: at, due_at: at } });
      }
      const { overdue } = await module.beat();
      if (overdue !== OVERDUE) throw new Error(`${overdue} of ${OVERDUE} conversations were found overdue`);
    }
  };
}
