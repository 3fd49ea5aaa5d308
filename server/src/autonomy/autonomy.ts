/*
 * Joins the two ways in which a brand's cards can do without a person, earned tags and autopilot
 * scopes, into one object with an API port, a gate and event handlers. A card goes through examine
 * while it is being made. Later events about it come back through the follow methods, which look
 * the card up again and pass it to the tag side, the autopilot side or both. The slots belong to
 * the server rather than to one brand, so their readers are told which brand is meant.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { AutonomyPort } from "@plenvaro/api/routes/autonomy";
import type { Actor, ApprovalInput, ChangeInput, EventEnvelope, JsonObject } from "@plenvaro/contracts";
import type { GateCase } from "@plenvaro/txn";
import type { Brand } from "../assembly/brand.ts";
import { createAutoReplyCapSettings } from "./auto-reply-cap.ts";
import { createAutopilot } from "./autopilot/autopilot.ts";
import { autopilotOnCards } from "./autopilot/on-cards.ts";
import { createBrandTags } from "./brand-tags.ts";
import { isOwnQuestion } from "./question-card.ts";
import { clusterObjections } from "./review/objections.ts";
import { findDemotedOrHighEditTags, findPromotableTags } from "./review/tag-digests.ts";
import type { AutonomySlots, Period } from "./slots.ts";
import { answersForRole } from "./tag-desk.ts";
import { TAXONOMY } from "./tags/taxonomy.ts";

export type Autonomy = ReturnType<typeof createAutonomy>;

export function createAutonomy(brand: Brand, slots: AutonomySlots) {
  const tags = createBrandTags(brand);
  const autopilot = createAutopilot(brand, slots.autopilotScopes);
  const onCards = autopilotOnCards(brand, autopilot);
  const autoReplyCap = createAutoReplyCapSettings(brand);
  /** For the slots: the brand that an install gets opens only this feature's files. */
  const wholeBrand = (): Brand => brand.server.brands.forWorkspace(brand.id);
  // Handlers see the card as it is now, not as it was when the event was written. An event without
  // a subject, or one whose card is not found, gives nothing, and the handlers then do nothing.
  const cardOf = ({ subject }: EventEnvelope) => subject && brand.cards.get(subject.id);

  function positionOf({ assignment_id }: Actor) {
    // A missing, revoked or foreign assignment all end in the same error, so every autopilot route
    // works on a live position of this brand.
    const position = autopilot.positionOf(assignment_id);
    if (!position) throw new ApiError("invalid_input", "要在 X-Assignment 里说明是哪条职责");
    return position;
  }

  const port: AutonomyPort = {
    tags: tags.desk,
    autopilot: {
      status(actor) {
        const position = positionOf(actor);
        return autopilot.scopesOf(position).map((scope) => autopilot.viewOf(position, scope));
      },
      set: (actor, scope_id, on) => autopilot.set(positionOf(actor), { scope_id, on, by: actor.person_id }),
    },
    autoReplyCap: {
      // With no counter in the slot, the day's count reads as 0.
      get: async () => ({
        daily_cap: autoReplyCap.get(),
        default_cap: autoReplyCap.default_cap,
        sent_today: (await slots.autoRepliesToday?.(wholeBrand())) ?? 0,
      }),
      set: (daily_cap) => void autoReplyCap.set(daily_cap),
    },
  };

  return {
    port,
    autoReplyCap,
    ledger: tags.ledger,
    suggestPromotions: tags.suggestPromotions,
    liftByAutopilot: (change: ChangeInput) => onCards.lift(change),

    /** For an agent's draft or change. Nothing for a role without tags. */
    async examine(input: ApprovalInput): Promise<GateCase | undefined> {
      const { role_id, context, automation } = input;
      // This comes before the look at tags: a lifted change is judged by its scope alone, even
      // when its role has tags, and it leaves no row in the tag ledger.
      if (context?.autopilot_scope !== undefined) return onCards.caseOf(context.autopilot_scope);
      if (role_id === undefined || TAXONOMY.nodesForRole(role_id).length === 0) return undefined;
      // An input without automation counts as "L1", where a person decides anyway, so mayPassAlone
      // is false and no model is asked.
      return tags.examine(input, role_id, (automation?.level_at_creation ?? "L1") !== "L1");
    },

    followDecision(event: EventEnvelope): void {
      const card = cardOf(event);
      // A tagged card counts for its tag whether or not it is a question. Both answer handlers
      // below get every question, and each picks out its own.
      if (card?.autonomy_tag) tags.followCard(card);
      if (!card || !isOwnQuestion(card)) return;
      tags.followAnswer(card);
      onCards.followAnswer(card);
    },

    async followApplied(event: EventEnvelope): Promise<void> {
      const card = cardOf(event);
      // An approval adds to the streak only once its card is applied, so this is the moment when a
      // scope can become eligible.
      if (card) await onCards.askIfEarned(card);
    },

    followFailure(event: EventEnvelope): void {
      const card = cardOf(event);
      if (card) onCards.followFailure(card, event.at);
    },

    /** The sections of a person's weekly review: the tags that they answer for and, for an owner, what customers said. */
    async digestsFor(actor: Actor, period: Period): Promise<JsonObject> {
      // For anyone but an owner the list of sources is empty, so no source is read and the
      // objections are clustered from two empty lists.
      const sources = holdsOwnerRole(brand.server, actor) ? slots.objectionSources : [];
      const voices = await Promise.all(sources.map((read) => read(wholeBrand(), period)));
      const isTheirs = ({ role_id }: { role_id: string }): boolean => answersForRole(brand.server, actor, role_id);
      return {
        troubled_tags: findDemotedOrHighEditTags(tags.ledger, brand.id, period.from).filter(isTheirs),
        promotable_tags: findPromotableTags(tags.ledger, brand.id).filter(isTheirs),
        objections: clusterObjections(
          voices.flatMap(({ inquiries = [] }) => inquiries),
          voices.flatMap(({ messages = [] }) => messages),
        ),
      };
    },
  };
}
