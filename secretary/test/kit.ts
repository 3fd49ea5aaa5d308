/*
 * Gives the tests a real Secretary in stubbed surroundings, with a clock that stands still and one
 * known name. What it emits and claims lands in arrays returned beside it, and `ask` puts a
 * question about mei, from bo unless told otherwise.
 */
import {
  Secretary,
  type AgendaItem,
  type ClaimRequest,
  type SecretaryEvent,
  type SecretaryOptions,
} from "../src/index.ts";

/** A time in Shanghai in the week of Monday, 2 March 2026. */
export function at(day: number, time: string): string {
  // The zero is fixed, so a day has one digit: at(2, "10:00") gives 2026-03-02T02:00:00.000Z.
  return new Date(`2026-03-0${day}T${time}:00+08:00`).toISOString();
}

export function slot(day: number, from: string, to: string) {
  return { start: at(day, from), end: at(day, to) };
}

export function entry(day: number, from: string, to: string, more: Partial<AgendaItem> = {}): AgendaItem {
  return { title: "看牙", ...slot(day, from, to), all_day: false, is_meeting: false, ...more };
}

/** It is Monday, 10:00. */
export function setUp(options: Partial<SecretaryOptions> = {}) {
  // Filled by the default `emit` and `createClaim`, so a test that overrides one of these leaves
  // its array empty.
  const events: SecretaryEvent[] = [];
  const claims: ClaimRequest[] = [];
  const secretary = new Secretary({
    workspace_id: "ws",
    clock: { now: () => at(2, "10:00") },
    positionsOf: () => [],
    personName: (id) => (id === "mei" ? "小梅" : undefined),
    createClaim: async (request) => `card_${claims.push(request)}`,
    poolTask: () => ({ todo_id: "todo_1", is_claimed: false }),
    emit: (event) => void events.push(event),
    ...options,
  });
  const ask = (question: string, viewer = "bo") =>
    secretary.ask({ viewer, person_id: "mei", question, assignment_id: "asg" });
  return { secretary, events, claims, ask };
}
