/*
 * Connects autopilot to the life of a card. Before a change is staged, lift raises it to "L3" if
 * its scope is on, and caseOf checks that again when the card is judged. After that, a failed card
 * can turn its scope off, and an applied one can lead to a question to the holder, whose approval
 * turns the scope on. The question's id in the record ties an answer to the asking, so an answer
 * counts only while that id is still stored.
 */
import { isApprovedApproval, type ApprovalInput, type ApprovalItem, type ChangeInput } from "@plenvaro/contracts";
import type { GateCase } from "@plenvaro/txn";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import { notifications } from "../../notifications/feature.ts";
import { questionTo } from "../question-card.ts";
import type { Autopilot } from "./autopilot.ts";
import { autopilotCardText, isInScope } from "./scopes.ts";

const QUESTION_FORM = "autopilot";

/** What autopilot does to a brand's cards, and they to it. */
export function autopilotOnCards(brand: Brand, autopilot: Autopilot) {
  const { records, positionOf, scopesOf, isOn } = autopilot;

  function scopesOfCard(card: ApprovalItem) {
    // Only staged changes whose proposer names a live position of this brand can belong to a
    // scope. For any other card the list is empty, and the loops below do nothing.
    const position = card.kind === "staged_change" ? positionOf(card.proposer.assignment_id) : undefined;
    if (!position) return [];
    return scopesOf(position)
      .filter((scope) => autopilot.isCardOf(position, scope, card))
      .map((scope) => ({ position, scope }));
  }

  return {
    /** The mandate and the outward check still hold. A change that costs money, or is named risky, stays as it is. */
    lift(change: ChangeInput): ChangeInput {
      const position = positionOf(change.assignment_id);
      // A change that names no risk counts as low.
      const isLowRisk = (change.risk_class ?? "low") === "low" && !change.money;
      if (!position || change.created_by.kind !== "agent" || !isLowRisk) return change;
      // isInScope goes first because it only compares fields, while isOn searches the failed cards
      // and may turn the scope off. A scope that isn't on is passed over, and a later one that
      // also covers the change can still match.
      const scope = scopesOf(position).find((offered) => isInScope(offered, change) && isOn(position, offered));
      if (!scope) return change;
      // The action's own level no longer counts. A stop of the run still does.
      const live = { signal: change.live?.signal };
      return { ...change, level: "L3", risk_class: "low", autonomy: { autopilot_scope: scope.id }, live };
    },

    /** For a change that was lifted: the scope may have been turned off while its card was being made. */
    caseOf: (scope_id: string): GateCase => ({
      judge(input: ApprovalInput): ApprovalInput {
        const position = positionOf(input.proposer.assignment_id);
        // The stored record is enough here: a turning off since lift has already removed on from
        // it.
        if (position && records.get(position.id, scope_id).on) return input;
        // Only the level is put back. At "L1" the card waits for a person, as it would have
        // without autopilot.
        return { ...input, automation: { ...input.automation, level_at_creation: "L1" } };
      },
    }),

    followFailure(card: ApprovalItem, at: string): void {
      for (const { position, scope } of scopesOfCard(card)) autopilot.tripBy(position, scope, { card_id: card.id, at });
    },

    /** Asks once between one turning off and the next. */
    async askIfEarned(applied: ApprovalItem): Promise<void> {
      for (const { position, scope } of scopesOfCard(applied)) {
        const { id: assignment_id, person_id, role_id } = position;
        const record = records.get(assignment_id, scope.id);
        // The id stays after a refusal too, so a holder who said no isn't asked again until
        // turnOff clears it. Checking this first also saves reading the history for each applied
        // card.
        if (record.on || record.question_card_id !== undefined) continue;
        const { eligible, why } = autopilot.viewOf(position, scope);
        if (!eligible) continue;
        const { title, summary, detail_lines } = autopilotCardText(scope, why);
        const card = await brand.cards.propose({
          ...questionTo({ person: person_id, via: "role_holder", assignment_id }),
          role_id,
          dedupe_key: `${brand.id}:autopilot:${assignment_id}:${scope.id}`,
          subject: { object: { type: "assignment", id: assignment_id } },
          title,
          summary,
          payload: { form: QUESTION_FORM, scope_id: scope.id, detail_lines },
        });
        // The record is read anew because it may have changed while the card was being proposed.
        // Writing back the one from before the wait would undo a turning on or off in between.
        records.put({ ...records.get(assignment_id, scope.id), question_card_id: card.id });
      }
    },

    followAnswer(card: ApprovalItem): void {
      const { payload, decision } = card;
      // Promotion questions come through here as well, and the form tells them apart. A refusal
      // needs no action, as the scope is already off.
      if (!isRecord(payload) || payload.form !== QUESTION_FORM || !decision || !isApprovedApproval(card)) return;
      const position = positionOf(card.subject.object.id);
      const scope = position && scopesOf(position).find(({ id }) => id === payload.scope_id);
      // If the scope was turned off after the question was asked, the stored id is gone, and a
      // late yes to the old card does nothing.
      if (!position || !scope || records.get(position.id, scope.id).question_card_id !== card.id) return;
      // Eligibility is worked out again, since cards may have failed or been refused between the
      // question and the answer. The person who said yes is told when it no longer holds.
      const { on, eligible, why } = autopilot.viewOf(position, scope);
      if (on) return;
      if (eligible) return void autopilot.set(position, { scope_id: scope.id, on: true, by: decision.by });
      brand.server.shared(notifications).notify({
        workspace_id: brand.id,
        person_id: decision.by,
        category: "alert",
        text: `「${scope.title}」没有开全自动。还不够条件：${why}`,
        key: `autopilot_refused:${card.id}`,
      });
    },
  };
}
