/*
 * Sets the boundary between the message routes and the code that answers them; it holds types
 * alone, so nothing of it exists at run time. A route gets a MessagesPort made for the calling
 * actor, takes the request apart and calls one method, whose Answer may be a plain object or a
 * promise of one. Methods with an `actor` parameter are handed the caller once more. Message rules
 * sit in a second port, reached through `rules`.
 */
import type { ComposeInput, MessageKind, MessageQuery } from "@plenvaro/channels/messages";
import type { Actor } from "@plenvaro/contracts";

/** What a route answers as it is. */
type Answer = object | Promise<object>;

/** Its members are cleaned by the port: what isn't valid of them is left out. */
export interface WrittenRule extends Partial<Record<"name" | "scope" | "when" | "actions", unknown>> {
  origin_text?: string;
  enabled?: boolean;
}

/**
 * Trying and creating take the same loose draft, so a rule can be tried before it exists.
 */
export interface MessageRulesPort {
  list(actor: Actor): Answer;
  propose(actor: Actor, text: string, rule_id?: string): Answer;
  trial(draft: WrittenRule): Answer;
  create(actor: Actor, draft: WrittenRule): Answer;
  /**
   * `revision` is required although every other member of the change is optional: it tells which
   * state of the rule the caller saw. `time` can come only with a change, not with a new draft.
   */
  update(actor: Actor, id: string, changes: WrittenRule & { revision: number; time?: string }): Answer;
  remove(actor: Actor, id: string): Answer;
  restore(actor: Actor, id: string): Answer;
  applyPast(actor: Actor, id: string): Answer;
  digest(day?: string): Answer;
}

/** The inbox of the caller's brand. */
export interface MessagesPort {
  accounts(): Answer;
  sender(connection_id: string, force: boolean): Answer;
  sync(): Answer;
  backfill(account: string, days?: number): Answer;
  threads(query: MessageQuery): Answer;
  thread(thread_id: string): Answer;
  guessed(): Answer;
  message(id: string): Answer;
  showImages(id: string, always: boolean): Answer;
  /**
   * Synchronous on purpose of its route, which tests the result without awaiting it. A promise
   * would pass that test even for a missing file, and the not_found answer would never be given.
   */
  attachment(id: string, attachment_id: string): { name: string; mime: string; bytes: Uint8Array } | undefined;

  setFlags(id: string, flags: { read?: boolean; starred?: boolean; answered?: boolean }): Answer;
  setLabels(id: string, labels: string[]): Answer;
  labels(): Answer;
  putLabel(label: { id: string; name_zh: string }): Answer;
  deleteLabel(id: string): Answer;
  mergeLabels(from: string, into: string): Answer;

  claim(actor: Actor, id: string, as: "notice" | "me" | "none"): Answer;
  ackNotices(actor: Actor, which: { thread_ids?: string[]; kind?: MessageKind; suspicious?: boolean }): Answer;
  toTodo(actor: Actor, id: string): Answer;
  positions(): Answer;
  hand(actor: Actor, id: string, to: { position_id: string; remember_sender?: boolean }): Answer;

  setKind(actor: Actor, id: string, correction: { kind: MessageKind; remember_sender?: boolean }): Answer;
  senderRules(): Answer;
  deleteSenderRule(actor: Actor, id: string): Answer;
  restoreSenderRule(actor: Actor, id: string): Answer;
  chatter(): Answer;
  patchChatter(change: { enabled?: boolean; rules?: Record<string, boolean> }): Answer;
  rehandleChatter(id: string): Answer;
  rules: MessageRulesPort;

  drafts(): Answer;
  draft(id: string): Answer;
  /**
   * The draft goes by `id` here, where ComposeInput says `draft_id`. Attachments can't be passed
   * this way.
   */
  saveDraft(input: Omit<ComposeInput, "draft_id" | "attachments"> & { id?: string }): Answer;
  deleteDraft(id: string): Answer;
  send(actor: Actor, input: ComposeInput): Answer;
  heldSends(actor: Actor): Answer;
  undoSend(id: string): Answer;

  followUps(actor: Actor, scope?: "mine"): Answer;
  /**
   * Takes a thread's id, while the rewrite below takes a card's. Both are strings, so the compiler
   * won't notice a swap.
   */
  followUpAction(thread_id: string, action: "stop" | "wait" | "resume" | "nudge"): Answer;
  followUpRewrite(actor: Actor, card_id: string, feedback: string): Answer;
}
