import type { StandInState } from "./state.ts";

/** What an action works on. */
export interface ActionContext {
  state: StandInState;
  nextId(this: void, prefix: string): string;
  /** ISO time. */
  now: string;
}

export type ActionInput = Record<string, unknown>;

export interface StandInAction {
  /** The service, a dot, and the action's own name. */
  id: string;
  category: "read_external" | "write_external";
  /** Gives the result, or a promise of it. It fails with a `StandInError`, and has then changed nothing. */
  handler(this: void, input: ActionInput, ctx: ActionContext): unknown;
}

export function reading(id: string, handler: StandInAction["handler"]): StandInAction {
  return { id, category: "read_external", handler };
}

export function writing(id: string, handler: StandInAction["handler"]): StandInAction {
  return { id, category: "write_external", handler };
}

export function serviceOf({ id }: Pick<StandInAction, "id">): string {
  return id.slice(0, id.indexOf("."));
}
