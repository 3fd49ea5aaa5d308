/*
 * Carries out, card by card, what the person ordered in the conversation, and reports how far each
 * card got. A card that is still open first passes obstacleOf, then the check for issues, and only
 * then is it held or committed. Issues are shown to the person and the card stays put until a
 * later call finds them answered under the same digest. The deps give access to cards, notes and
 * holding, and the results of all readable cards are merged into one settlement.
 */
import { hash } from "node:crypto";
import { canonicalJson, isOpenApproval, type ApprovalItem, type JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { cutText } from "@plenvaro/contracts/text";
import { isManualSendDraft } from "@plenvaro/txn";
import { APPROVED_FOR_YOU, outwardPartsOf } from "../../cards/index.ts";
import { draftPreviewOf, mailFace, socialPostAfterOf } from "./card-face.ts";
import { commit, outcomeOf, readCard, scheduledAtOf } from "./commit.ts";
import { issuesOf, moneyOf, warningsOf } from "./issues.ts";
import type { AskingRun, DirectAskDeps } from "./ports.ts";
import { IN_UNDO_WINDOW, kept, needsConfirmation, settlementOf, together } from "./settlement.ts";
import type { Kept, Settlement } from "./settlement.ts";
import type { DirectVerdict } from "./verdict.ts";
import { kindOf } from "./words/action-kinds.ts";

/** A call that the person asked for, with what it answered. */
export interface AskedCall {
  run: AskingRun;
  tool: string;
  verdict: DirectVerdict;
  data: JsonObject;
}

const LONGEST_CLAUSE_IN_REASON = 60;

/** Nothing when none of the cards can be read. */
export async function settle(
  deps: DirectAskDeps,
  call: AskedCall,
  ids: readonly string[],
): Promise<Settlement | undefined> {
  const settlements: Settlement[] = [];
  // Repeated ids are settled once. The cards go one after another, so isOvertaken is asked anew
  // for each open card: a new message can stop the later ones while the earlier stay settled.
  for (const id of new Set(ids)) {
    const card = readCard(deps, id);
    if (card) settlements.push(await settleCard(deps, call, card));
  }
  return together(settlements);
}

async function settleCard(deps: DirectAskDeps, call: AskedCall, card: ApprovalItem): Promise<Settlement> {
  const { request } = call.run;
  // This has to come before the check for open cards. The message is still that of the outcome,
  // but direct is forced to "kept", whatever the outcome was.
  if (card.state === "withdrawn") return { ...settlementOf(outcomeOf(deps, card)), direct: "kept", withdrawn: true };
  if (!isOpenApproval(card)) return settlementOf(outcomeOf(deps, card));
  const obstacle = obstacleOf(deps, call, card);
  if (obstacle) return obstacle;

  const issues = [...warningsOf(call.data), ...issuesOf(card, call.run)];
  // The digest covers the issues too, so a new or reworded warning is put to the person again even
  // when the content is unchanged.
  if (issues.length > 0 && !deps.notes.hasAnswered(request, digestOf(call.run, card, issues))) {
    return putToPerson(deps, call, card, issues);
  }
  const reason = `你在对话里说了「${cutText(call.verdict.clause, LONGEST_CLAUSE_IN_REASON)}」，${APPROVED_FOR_YOU}`;
  // A release carries no confirmation, and would skip the window of the card's changes.
  const held =
    call.verdict.hold && issues.length === 0 && !movesMoney(card) && (await holdMail(deps, call, card, reason));
  // False when a condition above fails, undefined when the card is no mail or nothing took the
  // hold. In both cases the card goes on to commit.
  if (held) return held;
  // A wish to hold that holdMail didn't take up still counts here through waitsOutWindow, as does
  // any card that moves money. Issues can be left at this point only if the person has answered
  // them, which is why their presence sets confirmOutward.
  const outcome = await commit(deps, card, {
    person_id: request.actor.person_id,
    reason,
    waitsOutWindow: call.verdict.hold || movesMoney(card),
    confirmOutward: issues.length > 0,
  });
  return settlementOf(outcome);
}

/** What no confirmation in the conversation can mend. */
function obstacleOf(
  deps: DirectAskDeps,
  { run, tool, verdict, data }: AskedCall,
  card: ApprovalItem,
): Kept | undefined {
  if (run.isOvertaken()) return kept("对话里又有了新的话，或者这一轮被叫停了");
  if (card.state === "in_review") return kept("已经有人在审这张卡");
  if (isManualSendDraft(card.payload)) return kept("这一封要用户自己手动发");
  const isMail = kindOf(tool) === "mail";
  if (data.needs_recipient === true || (isMail && mailFace(card).to.length === 0)) return kept("还没有收件地址");
  if (repeatsEarlierCard(deps, run, card)) return kept("这一轮已经替用户给同一个对象办过一次了");
  const post = socialPostAfterOf(card);
  if (post?.desk === "plugin" && typeof post.scheduled_at === "string") {
    return { ...kept("这个账号要人在浏览器里点发布，定时发要先接上脚本浏览器"), needs_rindle_for_schedule: true };
  }
  if (verdict.later && !scheduledAtOf(deps, card)) return kept("用户说的是到时候再发，这张卡却没有定时");
  return undefined;
}

/** One order is good for one action on each target, however often the model calls. */
function repeatsEarlierCard(deps: DirectAskDeps, { earlier_cards }: AskingRun, card: ApprovalItem): boolean {
  const targets = new Set(targetsOf(card));
  // Only an approved card of the same kind counts, and one shared target is enough: after an
  // approved mail to Anna and Ben, a second one to Ben is kept. The card's own id is skipped, or
  // it could block itself.
  return earlier_cards.some((id) => {
    const earlier = id === card.id ? undefined : readCard(deps, id);
    const isApproved = earlier?.kind === card.kind && earlier.decision?.action === "approve";
    return isApproved && targetsOf(earlier).some((target) => targets.has(target));
  });
}

function targetsOf(card: ApprovalItem): string[] {
  const { to } = mailFace(card);
  // Addresses are lowercased so that their case can't hide a repeat. A card without recipients is
  // compared by the object it is about.
  return to.length > 0 ? to.map((address) => address.toLowerCase()) : [canonicalJson(card.subject.object)];
}

/** Applying a reply at once would apply the refund that it tells of at once, too. */
function movesMoney(card: ApprovalItem): boolean {
  const { child_change_ids } = membersOf(card.payload);
  return moneyOf(card) !== undefined || (Array.isArray(child_change_ids) && child_change_ids.length > 0);
}

function putToPerson(deps: DirectAskDeps, { run }: AskedCall, card: ApprovalItem, issues: string[]): Kept {
  const text = [
    `「${card.title}」还没有直接办，要你先看一下：`,
    ...issues.map((issue) => `- ${issue}`),
    "看过了还要照这样办，就再说一次，或者到卡上去批。",
  ].join("\n");
  // The digest must be built from the same inputs as in settleCard, or the person's answer would
  // never be found and the same question would come back.
  deps.notes.showFindings(run.request, { card_id: card.id, text, digest: digestOf(run, card, issues) });
  return needsConfirmation(issues, draftPreviewOf(card));
}

/** A confirmation holds for the same person and content on a later card or version, and for nothing else. */
function digestOf({ request }: AskingRun, card: ApprovalItem, issues: readonly string[]): string {
  // Card id and revision are left out on purpose of the comparison: a redrafted card with equal
  // content keeps its confirmation, while a changed recipient, amount, attachment or hold time
  // needs a new one.
  const { after, money, attachments, hold_until } = membersOf(card.payload);
  const content = { to: targetsOf(card), texts: outwardPartsOf(card.payload), after, money, attachments, hold_until };
  return hash("sha256", canonicalJson({ ...content, issues, person_id: request.actor.person_id }));
}

async function holdMail(
  deps: DirectAskDeps,
  { run: { request }, tool }: AskedCall,
  card: ApprovalItem,
  reason: string,
): Promise<Settlement | undefined> {
  if (kindOf(tool) !== "mail") return undefined;
  const { id: run_id, matter_id, actor } = request;
  const reference = { approval_item_id: card.id, revision: card.revision, tool, run_id, matter_id, reason };
  // Without a holdCard port the answer is undefined, and the caller commits instead. A refusal to
  // hold ends as kept, so the mail isn't committed after it.
  const answer = await deps.holdCard?.({ person_id: actor.person_id, ...mailFace(card), ...reference });
  return answer && ("blocked" in answer ? kept(answer.blocked) : IN_UNDO_WINDOW);
}
