/*
 * Picks at most one service to mention for a request, and remembers what was mentioned and what
 * was declined. Candidates come from the stored catalogue, then lose what the conversation has
 * already been offered and what this actor has declined. Both memories share the state file with
 * the catalogue, so each write carries the rest of the state along.
 */
import type { Actor, JsonObject } from "@plenvaro/contracts";
import { matchServices, type PaidService, serviceStartCredits } from "@plenvaro/contracts/cloud";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { JsonFile } from "@plenvaro/core";
import type { Brand } from "../../assembly/brand.ts";
import type { ServiceCatalogue } from "./catalogue.ts";
import { SERVICE_ACTOR } from "./cloud-orders.ts";
import type { ServicesState } from "./state.ts";

/**
 * Bounds the state file. The conversation that would be number 501 pushes out the one at the
 * front.
 */
const CONVERSATIONS_KEPT = 500;
/** A service that somebody has declined isn't offered to them again for so long. */
const DECLINE_LASTS_MS = 90 * DAY_MS;

export interface OfferInput {
  /** Nobody is there to read an offer. */
  background: boolean;
  /** It is used even when there is a text. */
  service_id?: string | undefined;
  text?: string | undefined;
  position_id?: string | undefined;
  conversation?: string | undefined;
  /** For whom. */
  actor: Actor;
}

export interface ServiceOffers {
  offerService(input: OfferInput): JsonObject | undefined;
  decline(service_id: string, actor: Actor): void;
}

/** Mentions a service that fits, once in a conversation. */
export function createOffers(brand: Brand, catalogue: ServiceCatalogue, file: JsonFile<ServicesState>): ServiceOffers {
  const { clock, events } = brand;

  /** From the catalogue as it is at hand: an answer must not wait for an offer. */
  function candidates({ service_id, text, position_id }: OfferInput): PaidService[] {
    const services = catalogue.cached();
    // An id that is unknown or unavailable gives an empty list; the text isn't tried in its place.
    if (service_id !== undefined) return services.filter(({ id, available }) => available && id === service_id);
    if (!text?.trim()) return [];
    return matchServices(services, text, position_id).map(({ service }) => service);
  }

  // Times are compared as text, which needs them all in the same ISO form. A missing entry reads
  // as "", which sorts before any time, so it counts as not declined.
  const isDeclined = (service_id: string, actor: Actor): boolean =>
    (file.read().declined[declineKey(service_id, actor)] ?? "") > clock.now();

  return {
    offerService(input) {
      const { background, conversation, position_id, actor } = input;
      if (background) return undefined;
      const found = candidates(input);
      const { offered } = file.read();
      // Without a conversation there is no earlier list, so only a decline holds an offer back.
      const earlier = offered.find(([id]) => id === conversation)?.[1] ?? [];
      const service = found.find(({ id }) => !earlier.includes(id) && !isDeclined(id, actor));
      if (!service) return undefined;
      if (conversation !== undefined) {
        // Taken out and put back at the end, so the list runs from the longest without an offer to
        // the latest, and slice drops from the front.
        const others = offered.filter(([id]) => id !== conversation);
        const all: ServicesState["offered"] = [...others, [conversation, [...earlier, service.id]]];
        file.write({ ...file.read(), offered: all.slice(-CONVERSATIONS_KEPT) });
      }
      const payload = { service_id: service.id, ...(position_id !== undefined && { position_id }) };
      events.append({ type: "plenvaro_service.offered", actor: SERVICE_ACTOR, payload });
      return offerOf(service);
    },
    decline(service_id, actor) {
      const { declined, ...state } = file.read();
      const now = clock.now();
      // Lapsed declines are dropped on each new one, which keeps the record from growing for good.
      const standing = Object.entries(declined).filter(([, until]) => until > now);
      const until = new Date(Date.parse(now) + DECLINE_LASTS_MS).toISOString();
      // The new entry comes last, so declining again replaces the old end time and starts the 90
      // days afresh.
      const all = { ...Object.fromEntries(standing), [declineKey(service_id, actor)]: until };
      file.write({ ...state, declined: all });
    },
  };
}

function offerOf(service: PaidService): JsonObject {
  const from_credits = serviceStartCredits(service);
  const { id: service_id, kind, label_zh, label_en, summary_zh, summary_en, provider_label } = service;
  const texts = { label_zh, label_en, summary_zh, summary_en, provider_label };
  return { service_id, kind, ...texts, ...(from_credits !== undefined && { from_credits }) };
}

/**
 * Person p without a role or assignment declining s gives "p|||s". The same person in another role
 * has another key, so the decline doesn't carry over.
 */
function declineKey(service_id: string, { person_id, role_id = "", assignment_id = "" }: Actor): string {
  return [person_id, role_id, assignment_id, service_id].join("|");
}
