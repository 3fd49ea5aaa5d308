import { canonicalJson, type JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { ToolResult } from "@plenvaro/contracts/runs";
import { ACTION_MAKERS, type ActionMaker, type ReplyAction } from "./action-makers.ts";

const MOST_ACTIONS = 3;

/** Collects, while a run goes on, the buttons that its reply will offer. */
export class ReplyActionLog {
  private readonly makers: ReadonlyMap<string, ActionMaker>;
  /** By what makes two actions the same, in the order of their first appearance. */
  private readonly collected = new Map<string, ReplyAction>();
  private readonly cardIds = new Set<string>();

  constructor(makers: ReadonlyMap<string, ActionMaker> = ACTION_MAKERS) {
    this.makers = makers;
  }

  note(tool: string, input: unknown, result: ToolResult, assignment_id: string): void {
    if (result.status !== "ok") return;
    try {
      const made = this.makers.get(tool)?.({ tool, input: membersOf(input), data: result.data, assignment_id });
      for (const action of made ?? []) this.collected.set(canonicalJson(action), action);
    } catch {
      // The tool has done its work: a missing button is no reason to fail the run.
    }
  }

  /** All cards of a turn share one button. */
  cards(ids: readonly string[], assignment_id: string): void {
    if (ids.length === 0) return;
    for (const id of ids) this.cardIds.add(id);
    this.collected.set("cards", { kind: "cards", card_ids: [...this.cardIds], position_id: assignment_id });
  }

  actions(): JsonObject[] {
    return [...this.collected.values()].slice(0, MOST_ACTIONS);
  }
}
