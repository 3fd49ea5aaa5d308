import { ApiError, type DeskCaller, type Instructed, type Instruction } from "@plenvaro/api";
import { isOpenApproval, type Actor, type ApprovalItem } from "@plenvaro/contracts";
import { actionsOf } from "@plenvaro/deck/cards";
import { deciderIsLegitimate } from "@plenvaro/txn";
import { WorkError } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import { assertPerson } from "../../cards/index.ts";
import { work } from "../../work/feature.ts";
import { actingUnder } from "../../work/index.ts";
import { proposeInstructionRule } from "../rules/propose-rule.ts";
import type { DeskContext } from "./desk-cards.ts";

/** The words go into the card's matter, whose run reworks the card. A lasting one is also proposed as a rule. */
export async function instruct(
  desk: DeskContext,
  caller: DeskCaller,
  card_id: string,
  { text, lasting }: Instruction,
): Promise<Instructed> {
  const { brand } = desk;
  assertPerson(caller);
  const actor = actingUnder(brand, caller);
  const item = brand.cards.require(card_id);
  if (!deciderIsLegitimate(item, actor.person_id)) throw new ApiError("forbidden", "这张卡不是发给你决定的");
  if (!isOpenApproval(item)) throw new ApiError("conflict", `状态 ${item.state} 不可修改`);
  // An offer or a request carries its sender's role, and must not let its reader make rules for that role.
  if (!actionsOf(item).includes("instruct")) throw new ApiError("conflict", "这张卡不能这样处理");
  const matter_id = await visibleMatterOf(brand, actor, item);
  if (matter_id === undefined && !lasting) {
    throw new ApiError("conflict", "这张卡不在你看得到的事里，没法让 AI 重做。可以自己改好再批准，或者写明原因驳回。");
  }

  const rule_card_id = lasting ? await proposeRule(desk, actor, item, text) : undefined;
  if (matter_id === undefined) return { rule_card_id };
  const said = await (await brand.use(work)).matters.say(actor, matter_id, { text });
  return { matter_id, run_id: said.outcome === "started" ? said.run_id : undefined, rule_card_id };
}

async function proposeRule(desk: DeskContext, actor: Required<Actor>, item: ApprovalItem, text: string) {
  const session_id = item.subject.conversation_id;
  const chat = session_id === undefined ? undefined : { session_id };
  const card = await proposeInstructionRule(desk, { ...actor, item, text, chat });
  if (!card) throw new ApiError("invalid_input", "这句话没过检查（比如里面有密钥），没有记成规矩");
  return card.id;
}

/** A manager decides cards that come from matters which they can't see. */
async function visibleMatterOf(brand: Brand, actor: Actor, { subject }: ApprovalItem): Promise<string | undefined> {
  if (subject.matter_id === undefined) return undefined;
  const module = await brand.use(work);
  // Who sees a matter hangs on its handoff.
  await module.handoffs.sweep();
  try {
    return module.requireVisible(actor, subject.matter_id).id;
  } catch (error) {
    if (error instanceof WorkError && error.code === "not_found") return undefined;
    throw error;
  }
}
