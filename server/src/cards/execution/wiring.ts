import type { ApprovalItem, ExecutionResult } from "@plenvaro/contracts";
import { changeReferenceOf, type CardContent, type ChangeReference } from "@plenvaro/contracts/cards";
import { finalPayload, isManualSendDraft } from "@plenvaro/txn";
import type { ExecutionMode } from "../../assembly/server.ts";
import type { ChangeKinds, ExecutorSpec } from "../change-executor.ts";
import { shapeOf } from "./card-shapes.ts";

export const DEMO_EXECUTION_TEXT = "演示模式：这张卡由演示执行器处理，不会真的改动任何平台。";
export const NOT_WIRED_TEXT = "这一类改动还没接通：批准之后不会自动施行。";

/** Tells the person that approving a change won't really carry it out. */
export interface WiringNote {
  state: "demo" | "not_wired";
  reason: string;
  notice?: { todo: boolean };
}

/** Nothing where no feature can carry the change out. */
export function executorOf(change: ChangeReference, kinds: ChangeKinds): ExecutorSpec | undefined {
  const kind = kinds.get(change.kind);
  return kind?.covers?.(change) === false ? undefined : kind?.spec;
}

export function wiringOfItem(item: CardContent, mode: ExecutionMode, kinds: ChangeKinds): WiringNote | undefined {
  const change = changeReferenceOf(item);
  if (mode === "memory" || !change || executorOf(change, kinds)) return undefined;
  return mode === "demo"
    ? { state: "demo", reason: DEMO_EXECUTION_TEXT }
    : { state: "not_wired", reason: NOT_WIRED_TEXT };
}

/** The same, and whether the card's shape leaves the person something to do by hand. */
export function shapeWiringOf(item: CardContent, mode: ExecutionMode, kinds: ChangeKinds): WiringNote | undefined {
  const note = wiringOfItem(item, mode, kinds);
  const change = changeReferenceOf(item);
  if (note?.state !== "not_wired" || !change) return note;
  const notice = shapeOf(change, kinds)?.notice;
  return notice ? { ...note, notice: { todo: notice.todo !== undefined } } : note;
}

/** How far it is confirmed that a change was applied. */
export function readbackFor(change: ChangeReference, result: ExecutionResult, kinds: ChangeKinds): string | undefined {
  if (result.status !== "ok") return undefined;
  if (result.readback !== undefined) return result.readback;
  if (result.execution_id?.startsWith("ex_sandbox_")) return "demo";
  const spec = executorOf(change, kinds);
  return spec && (spec.readback === "unverified" ? "unverified" : "verified");
}

/** Whether carrying the card out reaches beyond the system. In doubt it does. */
export function isExternalApproval(item: CardContent & Pick<ApprovalItem, "decision">, kinds: ChangeKinds): boolean {
  // An edit can turn a draft that was to be sent by hand into one that leaves.
  if (item.kind === "outbound_draft") return !isManualSendDraft(finalPayload(item));
  if (item.kind !== "staged_change") return false;
  const change = changeReferenceOf(item);
  return !change || actsOutside(change, kinds);
}

export function actsOutside(change: ChangeReference, kinds: ChangeKinds): boolean {
  if (change.kind === "kol_outreach" || kinds.get(change.kind)?.movesMoney) return true;
  const spec = executorOf(change, kinds);
  return !spec || !(spec.readback === "local" || spec.staysInside);
}
