import type { ApprovalInput, ApprovalItem, ChangeInput, ChangeRecord, StageResult } from "@plenvaro/contracts";
import {
  TxnError,
  type ApprovalBusImpl,
  type ApprovalFilter,
  type ChangeFilter,
  type Executor,
  type Txn,
} from "@plenvaro/txn";

type InBrand<Input> = Omit<Input, "workspace_id">;

/** What the bus does to one card, whose id comes first. */
type CardOperation =
  | "decide"
  | "claim"
  | "release"
  | "amend"
  | "withdraw"
  | "retime"
  | "expireNow"
  | "reroute"
  | "undoable"
  | "reopen"
  | "unapprove"
  | "retryApply"
  | "abandonApply";

/**
 * The cards and changes of one brand. An id of another brand is not found. It asks for no right but that to decide:
 * whoever acts for a person checks theirs. Its cards hold every recipient's decision token: show one through `viewCard`.
 */
export interface BrandCards
  extends Pick<ApprovalBusImpl, CardOperation | "decideBatch">, Pick<Executor, "cancel" | "reconcile"> {
  /** Makes a card, such as an "outbound_draft", or a new version of the open card with the same `dedupe_key`. */
  propose(input: InBrand<ApprovalInput>): Promise<ApprovalItem>;
  /** Records a change together with the card on which it is decided. */
  stage(input: InBrand<ChangeInput>): Promise<StageResult>;
  get(id: string): ApprovalItem | undefined;
  require(id: string): ApprovalItem;
  /** Opens every card that fits, so name the states. */
  list(filter: InBrand<ApprovalFilter>): ApprovalItem[];
  getChange(id: string): ChangeRecord | undefined;
  requireChange(id: string): ChangeRecord;
  listChanges(filter: InBrand<ChangeFilter>): ChangeRecord[];
}

/** Reads `txn.approvals` at each call, since a feature may wrap the bus after this was made. */
export function bindCards(txn: Txn, workspace_id: string): BrandCards {
  const own = <Item extends { workspace_id: string }>(item: Item | undefined) =>
    item?.workspace_id === workspace_id ? item : undefined;
  const get = (id: string) => own(txn.approvals.get(id));
  const getChange = (id: string) => own(txn.ledger.get(id));
  const require = (id: string) => get(id) ?? notFound("审批项", id);
  const requireChange = (id: string) => getChange(id) ?? notFound("变更", id);
  const ownId = (id: string) => require(id).id;
  return {
    get,
    require,
    getChange,
    requireChange,
    propose: (input) => txn.approvals.create({ ...input, workspace_id }),
    stage: (input) => txn.ledger.stage({ ...input, workspace_id }),
    list: (filter) => txn.runtime.store.listApprovals({ ...filter, workspace_id }),
    listChanges: (filter) => txn.ledger.list({ ...filter, workspace_id }),
    undoable: (id, by) => txn.approvals.undoable(ownId(id), by),
    decide: async (id, by, input) => txn.approvals.decide(ownId(id), by, input),
    decideBatch: async (entries, by, input) => {
      for (const { id } of entries) require(id);
      return txn.approvals.decideBatch(entries, by, input);
    },
    claim: async (id, by) => txn.approvals.claim(ownId(id), by),
    release: async (id, by) => txn.approvals.release(ownId(id), by),
    amend: async (id, patch) => txn.approvals.amend(ownId(id), patch),
    withdraw: async (id, by) => txn.approvals.withdraw(ownId(id), by),
    retime: async (id, expires_at) => txn.approvals.retime(ownId(id), expires_at),
    expireNow: async (id, reason) => txn.approvals.expireNow(ownId(id), reason),
    reroute: async (id, move) => txn.approvals.reroute(ownId(id), move),
    reopen: async (id, by, note) => txn.approvals.reopen(ownId(id), by, note),
    unapprove: async (id, by, note) => txn.approvals.unapprove(ownId(id), by, note),
    retryApply: async (id, by) => txn.approvals.retryApply(ownId(id), by),
    abandonApply: async (id, by, note) => txn.approvals.abandonApply(ownId(id), by, note),
    cancel: async (id) => txn.executor.cancel(requireChange(id).id),
    reconcile: async (id, outcome) => txn.executor.reconcile(requireChange(id).id, outcome),
  };
}

function notFound(what: string, id: string): never {
  throw new TxnError("not_found", `${what}不存在：${id}`, { id });
}
