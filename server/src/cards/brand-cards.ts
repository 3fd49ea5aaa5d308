import type { ApprovalInput, ApprovalItem, ChangeInput, ChangeRecord, StageResult } from "@plenvaro/contracts";
import {
  TxnError,
  type ApprovalBusImpl,
  type ApprovalFilter,
  type CardPageFilter,
  type ChangeFilter,
  type Executor,
  type Txn,
} from "@plenvaro/txn";

type InBrand<Input> = Omit<Input, "workspace_id">;

/** Which of one person's cards. Without a `limit`, all that fit. */
export type PersonCardFilter = Omit<CardPageFilter, "workspace_id" | "limit"> & { limit?: number };

/** SQLite's word for it. */
const NO_LIMIT = -1;

/** What the bus does to one card, whose id comes first. */
type CardOperation =
  | "decide"
  | "claim"
  | "release"
  | "amend"
  | "setReviseNotes"
  | "cacheTranslation"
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
  /** Of the cards that reached a person. It reads the index, and opens none. */
  idsOf(filter: PersonCardFilter): string[];
  /** In one read, and not in the order of the ids. */
  getMany(ids: readonly string[]): ApprovalItem[];
  /** A `getMany` for one list that is polled. It hands unchanged cards out again, so nobody may change one. */
  rereader(): (ids: readonly string[]) => Readonly<ApprovalItem>[];
  /** Applies an approved card without waiting for the time in which it could be taken back. */
  applyNow(id: string): ReturnType<Executor["applyApproval"]>;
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
    idsOf: ({ limit = NO_LIMIT, ...filter }) =>
      txn.runtime.store.index.page({ ...filter, workspace_id, limit }).map(({ id }) => id),
    getMany: (ids) => txn.runtime.store.getApprovals(ids).filter(own),
    rereader() {
      const reread = txn.runtime.store.approvalsRereader();
      return (ids) => reread(ids).filter(own);
    },
    applyNow: async (id) => txn.executor.applyApproval(ownId(id), { skip_cancel_window: true }),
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
    setReviseNotes: (id, notes) => txn.approvals.setReviseNotes(ownId(id), notes),
    cacheTranslation: (id, ...entry) => txn.approvals.cacheTranslation(ownId(id), ...entry),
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
