/*
 * Shortcuts over the HTTP API and the server's cards, shared by the schedule tests: set a task,
 * look one up again, and decide on a card as a given person.
 */
import type { ScheduledTask } from "@plenvaro/schedule/scheduling";
import { dataOf, type InProcessServer, type Person } from "../../src/testing/index.ts";

/** 23 hours after a test server's start. */
export const AT_NINE = { kind: "cron", expr: "0 9 * * *", tz: "Asia/Shanghai" } as const;

export function setTask(person: Person, title: string, more: object = {}): Promise<ScheduledTask> {
  // `more` is spread last, so a test can replace the trigger or add fields such as a misfire
  // policy.
  return dataOf(person.post<ScheduledTask>("/v1/schedules", { title, trigger: AT_NINE, ...more }));
}

export async function taskOf(person: Person, id: string): Promise<ScheduledTask | undefined> {
  // Reads the list anew each time and gives undefined when the person's list lacks the task.
  return (await dataOf(person.get<ScheduledTask[]>("/v1/schedules"))).find((task) => task.id === id);
}

/** Nothing has heard of the decision yet when it returns. */
export async function decide(server: InProcessServer, by: Person, card_id = "", action: "approve" | "reject") {
  const { cards } = server.inside.brands.forWorkspace(by.workspace_id);
  // The token comes from the latest delivery of the card to this very person, so the card has to
  // be addressed to whoever decides.
  const { decision_token = "" } = cards.require(card_id).deliveries.findLast(({ to }) => to === by.person_id) ?? {};
  return cards.decide(card_id, by.person_id, { action, decision_token, via: "workstation", reason: "就这样定了" });
}
