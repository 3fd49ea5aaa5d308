/*
 * Sends the items of a confirmed plan one after another and tells the chat what went out. The
 * person's picks are merged into the stored plan first, then each item is saved before and after
 * its sending. `plan` is one object that the loop and `tell` change in place, and `save` writes it
 * whole into the plan's message, so a change counts only once a `save` follows. An item that fails
 * keeps its error and doesn't stop the rest.
 */
import { ApiError, normalizeError, type FanoutItemView, type FanoutPick, type FanoutPlan } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { FanoutPosition } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import type { AssistantDesk } from "../../positions/assistant/assistant-desk.ts";
import type { AssistantModule } from "../assistant.ts";
import { assistant } from "../feature.ts";
import type { AssistantPorts } from "../ports.ts";
import { itemOf, itemView } from "./items.ts";
import { sendItem, type Batch } from "./sending.ts";

type Confirm = AssistantPorts["fanout"]["confirm"];
type Request = Parameters<Confirm>[1];

/**
 * Sends each item that has a place, once. What is held or has failed stays on the plan, which can be confirmed again.
 * The plan's message is the record of how far it has got.
 */
export async function confirmPlan(
  brand: Brand,
  desk: AssistantDesk,
  actor: Actor,
  request: Request,
): ReturnType<Confirm> {
  const { session_id, batch_id, picks } = request;
  const module = await brand.use(assistant);
  const { chats } = module;
  // Stands after the await above, and nothing is awaited from here until the chat is marked busy.
  // An await in between would let two confirmations send the same items.
  chats.assertIdle(chats.own(actor, session_id).id);
  const message = chats.store.fanoutPlan(session_id, batch_id);
  if (!message?.fanout) throw new ApiError("not_found", "没有这一批的计划（可能已经删了）");
  // A pick that doesn't fit throws here, before the chat is busy and before anything is stored.
  const plan = { ...message.fanout, items: withPicks(message.fanout.items, picks, desk.fanoutPositions(actor)) };
  const save = (): void => chats.store.putMessage({ ...message, fanout: plan });
  const batch: Batch = { brand, assistant: module, actor, session_id, plan };

  chats.inflight.add(session_id);
  try {
    // Keeps the picks even when no item is ready to send.
    save();
    for (const item of plan.items.filter(isToSend)) {
      // Undefined on the first try. `tried_at` keeps the time of that first try and is saved
      // before the sending, so if the process stops midway, the next confirmation can tell
      // `sendItem` that the item may already have gone out.
      const earlierTry = item.tried_at;
      item.tried_at ??= brand.clock.now();
      save();
      try {
        Object.assign(item, { sent: await sendItem(batch, item, earlierTry), error: undefined });
      } catch (error) {
        // An ApiError is shown on the item alone; anything else is reported to the server as well.
        if (!(error instanceof ApiError)) brand.server.report("sending an item of a fan-out", error);
        item.error = normalizeError(error).message;
      }
      // Saved item by item, so after a break those already sent are known and `isToSend` passes
      // over them.
      save();
    }
    // The announcement and the `told` marks are stored together. Apart, a failure between them
    // could make the next confirmation announce the same items again.
    chats.store.transaction(() => {
      tell(module, session_id, plan);
      save();
    });
    return { plan };
  } finally {
    chats.inflight.delete(session_id);
  }
}

function isToSend({ kind, position_id, brand, unsure, skipped, sent }: FanoutItemView): boolean {
  // A memory needs no place; anything else needs a position or the whole brand. A task with a
  // position still waits while it is `unsure`.
  return !sent && !skipped && !unsure && (kind === "memory" || position_id !== undefined || brand === true);
}

function withPicks(items: FanoutItemView[], picks: readonly FanoutPick[], held: FanoutPosition[]): FanoutItemView[] {
  // One unknown id refuses the whole request, so picks are never applied in part.
  const stray = picks.find(({ id }) => !items.some((item) => item.id === id));
  if (stray) throw new ApiError("invalid_input", `这一批里没有 ${stray.id} 这一条`);
  return items.map((item) => {
    const pick = picks.find(({ id }) => id === item.id);
    // An item that went out ignores later picks, since its place is by then a fact.
    if (!pick || item.sent) return item;
    const { position_id, skip: skipped } = pick;
    // The place stays, and only `skipped` is taken from the pick; a pick without `skip` therefore
    // brings a skipped item back.
    if (position_id === undefined || position_id === item.position_id) return { ...item, skipped };
    if (!held.some(({ id }) => id === position_id))
      throw new ApiError("invalid_input", `你没有 ${position_id} 这个岗位`);
    // The role, the brand mark and the doubt belonged to the old place. The person's choice
    // settles the doubt, so `isToSend` can let the item through.
    const moved = { ...itemOf(item), position_id, role_id: undefined, brand: undefined, unsure: undefined };
    return { ...itemView(moved, held), skipped, tried_at: item.tried_at };
  });
}

/** Says what has gone out and was not told yet. From then on the chat gets reports on those matters. */
function tell({ chats }: AssistantModule, session_id: string, { batch_id, title, items }: FanoutPlan): void {
  // If a first confirmation sent three of five items and a second one sends the other two, only
  // those two are told now.
  const fresh = items.filter(({ sent, told }) => sent && !told);
  if (fresh.length === 0) return;
  for (const item of fresh) item.told = true;
  const dispatches = fresh.flatMap(({ sent, position_id, position_name = "", duty_name }) =>
    sent?.matter ? { matter_id: sent.matter.id, title: sent.matter.title, position_id, position_name, duty_name } : [],
  );
  const note_card_ids = fresh.flatMap(({ sent }) => sent?.note_card_id ?? []);
  // The first three counts cover what is newly told, the last one the whole plan. Two matters, one
  // note and one failed item give `2 件事交给了岗位，1 条口径记进了知识库，1 条还没分出去`.
  const counts = [
    [dispatches.length, "件事交给了岗位"],
    [note_card_ids.length, "条口径记进了知识库"],
    [fresh.filter(({ sent }) => sent?.memory_id).length, "条偏好我记下了"],
    [items.filter(({ sent, skipped }) => !sent && !skipped).length, "条还没分出去"],
  ] as const;
  const said = counts.flatMap(([count, what]) => (count > 0 ? `${count} ${what}` : []));

  // One summary holds all the notes of a batch, since they are undone together.
  const earlier = chats.store.fanoutSummary(session_id, batch_id);
  if (earlier?.fanout_summary && note_card_ids.length > 0) {
    // Notes a and b from before and c from now become a, b, c. The summary is built anew without
    // `notes_undone_at`, so the batch can be undone again after an earlier undo; `undoNotes`
    // passes over cards that are already retired.
    const all = [...earlier.fanout_summary.note_card_ids, ...note_card_ids];
    chats.store.putMessage({ ...earlier, fanout_summary: { batch_id, note_card_ids: all } });
  }
  // The first telling carries a summary even without notes, so that a later confirmation finds one
  // to extend.
  chats.say(session_id, {
    text: `「${title}」分下去了：${said.join("，") || "没有新的要记"}。`,
    quotes_outside: true,
    ...(dispatches.length > 0 && { dispatches }),
    ...(!earlier && { fanout_summary: { batch_id, note_card_ids } }),
  });
}
