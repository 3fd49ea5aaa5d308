import { MINUTE_MS } from "@plenvaro/contracts/durations";

export const LINK_PENDING_TTL_MS = 30 * MINUTE_MS;
export const LINK_IS_OVER = "这条关联链接已经失效了，回工作台重新发一次";

/** The mailed links that may still be opened, by state: whoever opens one says nothing else about the brand. */
export class PendingLinks {
  private readonly workspaces = new Map<string, { workspace_id: string; since: number }>();

  add(state: string, workspace_id: string, now: number): void {
    for (const [known, { since }] of this.workspaces) {
      // The account itself measures the time. Here a state is only kept from staying for good.
      if (now - since > 2 * LINK_PENDING_TTL_MS) this.workspaces.delete(known);
    }
    this.workspaces.set(state, { workspace_id, since: now });
  }

  workspaceOf(state: string): string | undefined {
    return this.workspaces.get(state)?.workspace_id;
  }
}
