/** How one writing action of a shop is carried out: as an approved change, or not at all. */
export interface ShopifyWriteAction {
  action_id: string;
  /** The kind of staged change that applies it. */
  change_kind?: string;
  /** Why it has none, in words for people. */
  not_stageable?: string;
}

const SHOPIFY_WRITE_ACTIONS: readonly ShopifyWriteAction[] = [
  {
    action_id: "shopify.graphql",
    not_stageable: "这个动作能改店里的任何东西，只开放核对过的读口",
  },
];

const BY_ACTION = new Map(SHOPIFY_WRITE_ACTIONS.map((action) => [action.action_id, action]));

export function canStageAction(actionId: string): { ok: true } | { ok: false; reason: string } {
  const action = BY_ACTION.get(actionId);
  if (!action) {
    const reason = `${actionId} 不在 Shopify 写动作对照表里：没有对应的变更种类，就没有施行它的路径`;
    return { ok: false, reason };
  }
  if (action.change_kind !== undefined) return { ok: true };
  return { ok: false, reason: action.not_stageable ?? "这个动作暂时没有对应的变更种类" };
}
