import type { SecretaryPort } from "@plenvaro/api";
import type { EventEnvelope } from "@plenvaro/contracts";
import type { Store } from "@plenvaro/core";
import { Secretary, SecretaryStore, type DraftModel } from "@plenvaro/secretary";
import { UNCLAIMED_OWNER } from "@plenvaro/work";
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import type { Brand } from "../assembly/brand.ts";
import { models } from "../models/feature.ts";
import type { Models } from "../models/models.ts";
import { organizations } from "../organizations/feature.ts";
import { work as workFeature } from "../work/feature.ts";
import { closeClaim, createClaim } from "./claim-cards.ts";
import { deliverAnswer, followDecision } from "./decisions.ts";
import type { Office } from "./office.ts";
import { createSecretaryPort } from "./secretary-port.ts";
import type { SecretarySlots } from "./slots.ts";
import { agendaOf, briefSourceOf, mattersSeenBy, positionsOf, roleProfiles, workInHand } from "./sources.ts";

export interface SecretaryAssembly {
  /** Doesn't ask who is a member. Whoever acts for a person goes through `port`. */
  secretary: Secretary;
  port: SecretaryPort;
  onDecided(event: EventEnvelope): Promise<void>;
  /** Whoever took a todo out of the pool, the card that offered it is closed. */
  onClaimed(event: EventEnvelope): Promise<void>;
}

/** A colleague waits for the answer, and a plain draft will do. */
const DRAFT_TIMEOUT_MS = 20_000;

export async function createSecretaryAssembly(
  brand: Brand,
  file: Store,
  slots: SecretarySlots,
): Promise<SecretaryAssembly> {
  const { server } = brand;
  const workModule = await brand.use(workFeature);
  const { work } = workModule;
  const brandModels = await brand.use(models);
  const chart = server.shared(organizations).chartOf(brand.id);
  // Shared by the port, the sources and the decision handling, so all of them see the same chart
  // and work.
  const office: Office = { ...workModule, brand, chart };

  const secretary = new Secretary({
    workspace_id: brand.id,
    clock: brand.clock,
    store: new SecretaryStore(file),
    tz_offset_minutes: () => work.tz_offset_minutes,
    personName: (person_id) => server.identity.getPerson(person_id)?.name || undefined,
    positionsOf: (person_id) => positionsOf(chart, person_id),
    roleProfiles: () => roleProfiles(chart),
    // The slot is looked up on each call, so one that is filled after this point still counts. An
    // empty slot gives an empty list.
    skillsOf: (person_id) => slots.skillsOf?.(brand, person_id) ?? [],
    existingTools: (person_id, text) => slots.existingTools?.(brand, person_id, text) ?? [],
    inProgressOf: (person_id) => workInHand(work, person_id),
    inProgress: () => workInHand(work),
    mattersSeenBy: (viewer) => mattersSeenBy(office, viewer),
    agendaOf: (person_id, range) => agendaOf(office, person_id, range),
    async meetingBriefSource(meeting_id) {
      const meeting = await slots.meetingOf?.(brand, meeting_id);
      // A meeting of another workspace is treated like one that was not found.
      return meeting?.workspace_id === brand.id ? briefSourceOf(work, meeting_id, meeting) : undefined;
    },
    draftModel: () => draftModelOf(brand, brandModels),
    createClaim: (request) => createClaim(brand, request),
    poolTask(task) {
      const { id, owner } = work.poolTodo({ ...task, source: "secretary" });
      return { todo_id: id, is_claimed: owner !== UNCLAIMED_OWNER };
    },
    // The run's id moves out of the event's own fields into its correlation.
    emit: ({ run_id, ...event }) => void brand.events.append({ ...event, correlation: { run_id } }),
    // A release decided on a card is delivered in decisions.ts as well. The notice's dedupe key
    // ends in the question's id and "accepted", so a second delivery finds the first card.
    onReleased: (record) => deliverAnswer(office, record),
  });

  return {
    secretary,
    port: createSecretaryPort(office, secretary),
    // Cards of any kind may arrive here. followDecision drops those that the secretary did not
    // propose.
    async onDecided({ subject }) {
      const card = subject && brand.cards.get(subject.id);
      if (card) await followDecision(office, secretary, card);
    },
    async onClaimed({ subject }) {
      if (subject) await closeClaim(brand, "task", subject.id);
    },
  };
}

function draftModelOf(brand: Brand, brandModels: Models): DraftModel | undefined {
  // Without a model function there is no draft model, and the secretary has to do without drafts.
  const ask = brandModels.modelFunction();
  if (!ask) return undefined;
  return {
    name: brandModels.defaultRef().model,
    async complete({ system, user, ...asker }) {
      // An assignment that can't be found counts as plain membership, so the call still carries a
      // role.
      const role_id = brand.server.roles.assignments.get(asker.assignment_id)?.role_id ?? MEMBER_ROLE_ID;
      const { text } = await ask({
        messages: [
          { role: "system", content: system },
          { role: "user", content: user },
        ],
        meta: { workspace_id: brand.id, ...asker, role_id, purpose: "secretary" },
        signal: AbortSignal.any([brand.disposal, AbortSignal.timeout(DRAFT_TIMEOUT_MS)]),
      });
      return text;
    },
  };
}
