import type { FactCardsPort, IntakePort } from "@plenvaro/api";
import type { Actor, EventActor } from "@plenvaro/contracts";
import type { SyncDb } from "@plenvaro/core";
import { createKnowledge, type Knowledge, type KnowledgeEvent, type KnowledgeGap } from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";
import type { FactCards } from "../organizations/company/facts/gross-margins.ts";
import { createKnowledgeAccess, type KnowledgeAccess } from "./access.ts";
import { createCardDesk } from "./card-desk.ts";
import { createIntakeDesk } from "./intake-desk.ts";
import { createLookups, type Lookups } from "./lookups.ts";

/** One brand's stores, which check no rights, and the doors to them, which do. */
export interface BrandKnowledge extends Knowledge {
  access: KnowledgeAccess;
  cardDesk: FactCardsPort;
  intakeDesk: IntakePort;
  lookups: Lookups;
  margins: FactCards;
}

/** For later features to fill in their `start`. */
export interface KnowledgeSlots {
  /** Records a person's answer and carries it on to those who wait. Without it the answer only stands on its gap. */
  answerGap?(brand: Brand, actor: Actor, gap: KnowledgeGap, answer: string): ReturnType<IntakePort["answerGap"]>;
}

export function createBrandKnowledge(brand: Brand, db: SyncDb, slots: KnowledgeSlots): BrandKnowledge {
  const stores = createKnowledge({
    db,
    workspace_id: brand.id,
    clock: brand.clock,
    emit: (event) => log(brand, event),
  });
  const access = createKnowledgeAccess(brand);
  return {
    ...stores,
    access,
    cardDesk: createCardDesk(brand, stores, access),
    intakeDesk: createIntakeDesk(brand, stores, access, slots),
    lookups: createLookups(stores, access),
    margins: marginCards(stores),
  };
}

/** The owner who fills in a margin needn't confirm it again. */
function marginCards({ db, store }: Knowledge): FactCards {
  return {
    bySubjectType: async (subject_type) => store.listUnchecked({ subject_type }),
    add: async (card) => db.transaction(() => store.activate(store.propose(card).id, card.owner)),
    retire: async (id, by) => void store.retire(id, by),
  };
}

const SUBJECT_TYPES = Object.entries({ card_id: "fact_card", source_id: "knowledge_source", gap_id: "knowledge_gap" });

function log({ events }: Brand, { type, payload }: KnowledgeEvent): void {
  const person = payload.by ?? payload.restored_by ?? payload.answered_by ?? payload.uploaded_by;
  const actor: EventActor =
    typeof person === "string" ? { kind: "person", id: person } : { kind: "system", id: "knowledge" };
  const [subject] = SUBJECT_TYPES.flatMap(([member, recordType]) => {
    const id = payload[member];
    return typeof id === "string" ? [{ type: recordType, id }] : [];
  });
  events.append({ type, actor, subject, payload });
}
