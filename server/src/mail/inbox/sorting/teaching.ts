/*
 * Records what people correct about a mail's triage and keeps the rules they teach about single
 * senders. A change of kind updates the message first, then logs the correction, and on request
 * also stores a sender rule. Deleted rules move to a separate list, from which they can be
 * restored for a limited time. Corrections, deletions and restores are each appended to the
 * brand's events, which carry the sender's domain and not the full address.
 */
import { hash, randomUUID } from "node:crypto";
import {
  kindOfLegacy,
  type MessageKind,
  type MessageRecord,
  type SenderRule,
  type TriageCorrection,
  type TriageVerdict,
} from "@plenvaro/channels/messages";
import type { JsonObject } from "@plenvaro/contracts";
import { domainOf, requireMessage, type InboxContext, type Person } from "../context.ts";
import { recentHits } from "../rules/listing.ts";
import { noticeOfSenderRule } from "../rules/notices.ts";
import { isRestorable } from "../rules/rule-service.ts";

/** What people put right about triage, and teach it about single senders. */
export function createTeaching(context: InboxContext) {
  const { brand, store, slots } = context;
  const now = (): string => brand.clock.now();
  const viewOf = (rule: SenderRule) => ({ ...rule, source: rule.source ?? "user", hits: recentHits(rule, now()) });
  // Whether a deletion is still restorable is worked out at each call, so the listing and
  // restoreSenderRule apply the same limit.
  const restorable = () => store.deletedSenderRules().filter(({ deleted_at }) => isRestorable(deleted_at, now()));

  function logRule(
    { person_id }: Person,
    change: "deleted" | "restored",
    rule: SenderRule,
    more: JsonObject = {},
  ): void {
    brand.events.append({
      type: `messages.sender_rule_${change}`,
      actor: { kind: "person", id: person_id },
      subject: { type: "sender_rule", id: rule.id },
      correlation: { trace_id: `tr_msgrule_${rule.id}_${now()}` },
      payload: { sender_domain: domainOf(rule.sender), ...more },
    });
  }

  async function correct(
    mail: MessageRecord,
    change: Omit<TriageCorrection, "id" | "message_id" | "sender_domain" | "at">,
  ) {
    const at = now();
    // The person is split off here, so the event payload doesn't hold them; they appear as the
    // event's actor and in the stored correction.
    const { by, ...logged } = { ...change, sender_domain: domainOf(mail.from.email) };
    // The same brand, mail, field and moment give the same id. One reading of the clock serves the
    // id, the correction and the event.
    const id = `corr_${hash("sha256", [brand.id, mail.id, change.field, at].join("|")).slice(0, 16)}`;
    const correction = { ...logged, by, id, message_id: mail.id, at };
    store.putCorrection(correction);
    brand.events.append({
      type: "messages.triage_corrected",
      actor: { kind: "person", id: by },
      subject: { type: "message", id: mail.id },
      correlation: { trace_id: `tr_msgcorr_${mail.id}_${at}` },
      payload: logged,
    });
    // A remembered correction becomes a sender rule, so the learning slot hears only of the
    // others.
    if (change.remembered) return;
    // Promise.try turns a synchronous throw into a rejection, so a failure of either sort is
    // reported and the correction stands.
    await Promise.try(() => slots.onCorrection?.(brand, correction)).catch((error: unknown) =>
      brand.server.report("lesson_pool_failed", error),
    );
  }

  /** A sender has one rule, and what was taught last holds. */
  function remember({ person_id }: Person, { from }: MessageRecord, lesson: Pick<SenderRule, "kind" | "position_id">) {
    const sender = from.email.trim().toLowerCase();
    // A rule known for this address keeps its id and created_at, so teaching again replaces it
    // rather than adding a second.
    const known = store.senderRules().find((rule) => rule.sender === sender) ?? {
      id: `srule_${randomUUID()}`,
      created_at: now(),
    };
    // The order of the spreads matters. Old route and position_id are cleared before the lesson is
    // laid over them, so a rule that handed mail to a position loses it when only a kind is
    // taught.
    const rule = { ...known, sender, route: undefined, position_id: undefined, ...lesson, by: person_id };
    store.putSenderRule(rule);
    return viewOf(rule);
  }

  return {
    remember,

    senderRules: () => ({
      rules: store.senderRules().map(viewOf),
      recently_deleted: restorable().map(({ rule, ...deletion }) => ({ ...viewOf(rule), ...deletion })),
    }),

    async setKind(
      actor: Person,
      id: string,
      { kind, remember_sender = false }: { kind: MessageKind; remember_sender?: boolean },
    ) {
      const mail = requireMessage(context, id);
      // Taken from the mail as it was before the update, since the correction needs the old kind.
      const from = kindOfLegacy(mail.triage, mail.labels, mail.route).kind;
      const verdict = mail.triage ?? verdictByPerson(mail, now());
      const message = store.update(id, {
        triage: { ...verdict, kind, kind_by: "user", kind_confidence: 1 },
        triage_failure: undefined,
      });
      // Confirming the kind that was already there logs no correction, but it can still teach the
      // sender rule below.
      if (from !== kind)
        await correct(mail, { field: "kind", from, to: kind, remembered: remember_sender, by: actor.person_id });
      return { message, ...(remember_sender && { rule: remember(actor, mail, { kind }) }) };
    },

    deleteSenderRule(actor: Person, id: string) {
      const rule = store.senderRules().find((one) => one.id === id);
      if (!rule) return { deleted: false };
      // Both writes go in one transaction, so a rule can't vanish without its restorable copy. The
      // event and the notice follow only after it.
      store.transaction(() => {
        store.deleteSenderRule(id);
        store.putDeletedSenderRule({ rule, deleted_by: actor.person_id, deleted_at: now() });
      });
      logRule(actor, "deleted", rule, { source: rule.source ?? "user" });
      noticeOfSenderRule(context, actor.person_id, "deleted", rule);
      return { deleted: true, rule: viewOf(rule) };
    },

    restoreSenderRule(actor: Person, id: string) {
      const deletion = restorable().find(({ rule }) => rule.id === id);
      if (!deletion) return { restored: false };
      const { rule, deleted_by } = deletion;
      // Someone may have taught the sender anew since the deletion. The newer rule then stays, the
      // old copy is dropped all the same, and the answer is restored: false.
      const isTaughtAnew = store.senderRules().some((one) => one.id === id || one.sender === rule.sender);
      store.transaction(() => {
        store.dropDeletedSenderRule(id);
        if (!isTaughtAnew) store.putSenderRule(rule);
      });
      if (isTaughtAnew) return { restored: false };
      logRule(actor, "restored", rule);
      // A person who undoes their own deletion causes no notice.
      if (deleted_by !== actor.person_id) noticeOfSenderRule(context, actor.person_id, "restored", rule);
      return { restored: true, rule: viewOf(rule) };
    },
  };
}

/**
 * Stands in for a mail that has no triage yet, so that setKind has a verdict to put the kind on.
 * Route and labels come from the mail as it is, and the labels are copied so that the two lists
 * don't share an array.
 */
function verdictByPerson({ route, labels }: MessageRecord, at: string): TriageVerdict {
  return {
    route,
    labels: [...labels],
    needs_reply: true,
    priority: "normal",
    summary: "",
    confidence: 1,
    by: "user",
    reasons: [],
    at,
  };
}
