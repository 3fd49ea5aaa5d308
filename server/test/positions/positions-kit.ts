/*
 * Shared set-up and shorthand for the position tests. `startCare` gives a server with a scripted
 * model and a staffed owner, and the other helpers call the position routes as a given person and
 * unwrap the answer.
 */
import type { BoardRow, HeldPosition, OpenedMatter } from "@plenvaro/api";
import type { ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import type { Feature } from "../../src/assembly/feature.ts";
import { dataOf, type Client, type Scope } from "../../src/testing/index.ts";
import { startWithModel } from "../runs/run-kit.ts";

export const CARE = "/v1/positions/customer-care";

/** A server whose owner holds customer care with all three of its duties. */
export async function startCare(scope: Scope, answers: ScriptEntry[] = [], features: Feature[] = []) {
  const started = await startWithModel(scope, answers, features);
  const role_ids = ["dtc.support", "dtc.live-chat", "dtc.community-support"];
  const positions = [{ name: "客服", template_id: "customer-care", role_ids }];
  // Awaited before returning, so that a test can open matters at once.
  await dataOf(started.owner.post("/v1/onboarding/complete", { positions }));
  return started;
}

/**
 * `position` is a route prefix such as `/v1/positions/vip`, not an id. A run may still be going
 * when this resolves, so callers that need its result wait with `settled`.
 */
export function open(person: Client, opening: object, position = CARE): Promise<OpenedMatter> {
  return dataOf(person.post<OpenedMatter>(`${position}/matters`, opening));
}

export function mine(person: Client): Promise<HeldPosition[]> {
  return dataOf(person.get<HeldPosition[]>("/v1/positions"));
}

export function board(person: Client, position = CARE): Promise<BoardRow[]> {
  return dataOf(person.get<BoardRow[]>(`${position}/matters`));
}

/**
 * Plain text answers without a tool call. Pass as many as the model requests a test expects, such
 * as 2 for two simple runs.
 */
export function replies(count: number): ScriptEntry[] {
  return Array.from({ length: count }, () => ({ text: "看过了。" }));
}
