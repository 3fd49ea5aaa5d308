/*
 * Builds the turns of a run by speaker and joins them, oldest first, into a conversation whose
 * actor is ME; me() is thus the actor's own voice and colleague() another person's.
 */
import type { RunTurn } from "@plenvaro/contracts/runs";
import type { Conversation } from "../../../src/runs/direct-ask/reading/turns.ts";

export const ME = "per_mia";

export const me = (text: string): RunTurn => ({ by: "person", person_id: ME, text });
export const colleague = (text: string): RunTurn => ({ by: "person", person_id: "per_bob", text });
export const agent = (text: string): RunTurn => ({ by: "agent", text });
export const inbound = (text: string): RunTurn => ({ by: "inbound", text });
export const system = (text: string): RunTurn => ({ by: "system", text });
/**
 * Differs from the turns of system() by the resumes flag.
 */
export const resumed: RunTurn = {
  by: "system",
  text: "已允许这一次读取「报价」，接着做刚才停下的那一步",
  resumes: true,
};

export function conversation(...turns: RunTurn[]): Conversation {
  return { actor: { person_id: ME }, turns };
}
