import { MANDATE_DECIDER, type ApprovalItem } from "@plenvaro/contracts";
import { membersOf, noticeRowOf, textOf } from "@plenvaro/contracts/cards";
import type { Todo, Work } from "@plenvaro/work";
import { sourceOf } from "../index.ts";

export interface NoticeTodoDeps {
  work: Pick<Work, "listTodos" | "getMatter" | "createTodo">;
  assignmentOf(person_id: string, role_id: string | undefined): string | undefined;
}

/** The person whose approval stands on the card. A mandate is none. */
export function approverOf({ decision }: ApprovalItem): string | undefined {
  const approves = decision?.action === "approve" || decision?.action === "approve_edited";
  return approves && decision.by !== MANDATE_DECIDER ? decision.by : undefined;
}

/** Approving a notice that names something to do takes it on. Gives the todo, new or from before. */
export function addNoticeTodo(deps: NoticeTodoDeps, card: ApprovalItem, shapeTodo?: string): Todo | undefined {
  const { work } = deps;
  const owner = approverOf(card);
  if (owner === undefined || todoTextOf(card, shapeTodo) === undefined) return undefined;
  const known = work.listTodos({ owner }).find(({ origin }) => origin?.card_id === card.id);
  if (known) return known;
  const matter_id = card.subject.matter_id ?? card.subject.work_item_id;
  return work.createTodo({
    ...noticeTodoText(card, shapeTodo),
    owner,
    source: "card",
    origin: { card_id: card.id, inbox_item: `card:${card.id}` },
    position_id: deps.assignmentOf(owner, card.role_id),
    matter_id: matter_id === undefined ? undefined : work.getMatter(matter_id)?.id,
  });
}

export function noticeTodoText(card: ApprovalItem, shapeTodo?: string): { title: string; note: string } {
  const todo = todoTextOf(card, shapeTodo);
  const address = sourceUrlOf(card);
  const thread = textOf(membersOf(card.payload).thread_id);
  // Parts that are missing or empty are filtered out before joining, so they leave no blank lines.
  // `toWellFormed` is needed because `encodeURIComponent` throws on a lone surrogate.
  const lines = [
    card.summary.trim(),
    todo && `要做的：${todo}`,
    address && `原文：${address}`,
    thread && `原信：/messages?view=all&thread=${encodeURIComponent(thread.toWellFormed())}`,
    `从卡片加进来的：/cards/${card.id}`,
  ];
  return { title: card.title.trim() || "看一下这张卡", note: lines.filter(Boolean).join("\n") };
}

function todoTextOf(card: ApprovalItem, shapeTodo: string | undefined): string | undefined {
  const row = noticeRowOf(card);
  return shapeTodo ?? (row.notice ? row.todo : undefined);
}

/** The page or post that the card came from. It becomes a link, so only a web address will do. */
function sourceUrlOf(card: ApprovalItem): string | undefined {
  // Looks through the payload, then its `after`, then the card's source, and in each tries
  // `source_url`, `url` and `link`. A value that doesn't fit is skipped: with "see below" as the
  // payload's `url` and a web address as the `link` in `after`, the latter is taken.
  const payload = membersOf(card.payload);
  return [payload, membersOf(payload.after), sourceOf(card) ?? {}]
    .flatMap(({ source_url, url, link }) => [source_url, url, link].map(textOf))
    .find((address) => address !== undefined && /^https?:\/\/\S+$/.test(address));
}
