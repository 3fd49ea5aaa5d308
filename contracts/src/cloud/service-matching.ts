import { listOf, numberOf, recordOf, textOf, textsOf } from "../text/lenient.ts";
import type { PaidService } from "./paid-service.ts";
import { intentScorer } from "./service-intent.ts";

/** More than half of a phrase, so that one common word of two offers nothing. */
export const SERVICE_MATCH_THRESHOLD = 0.6;
export const SERVICES_PER_POSITION = 3;

export interface ServiceMatch {
  service: PaidService;
  score: number;
  /** The first of its phrases that reached the score. */
  phrase: string;
  position_hit: boolean;
}

/** The services that a text asks for: the maker's own first, then those of the position, then by score. */
export function matchServices(services: readonly PaidService[], text: string, position_id?: string): ServiceMatch[] {
  const scoreOf = intentScorer(text);
  const matchOf = (service: PaidService): ServiceMatch => {
    const best = textsOf([...listOf(service.intents), service.label_zh, service.label_en])
      .map((phrase) => ({ score: scoreOf(phrase), phrase }))
      .reduce((first, next) => (next.score > first.score ? next : first), { score: 0, phrase: "" });
    return { service, ...best, position_hit: fitsPosition(service, position_id) };
  };
  return availableOf(services)
    .map(matchOf)
    .filter(({ score }) => score >= SERVICE_MATCH_THRESHOLD)
    .toSorted(
      (a, b) =>
        ownTeamFirst(a.service, b.service) ||
        Number(b.position_hit) - Number(a.position_hit) ||
        b.score - a.score ||
        byId(a.service, b.service),
    );
}

export function servicesForPosition(
  services: readonly PaidService[],
  position_id: string,
  limit?: number,
): PaidService[] {
  return availableOf(services)
    .filter((service) => fitsPosition(service, position_id))
    .toSorted((a, b) => ownTeamFirst(a, b) || byId(a, b))
    .slice(0, Math.max(0, numberOf(limit) ?? SERVICES_PER_POSITION));
}

/** The service that resolves what keeps an agent from its work. An entry with ":" is a key and matches no name. */
export function serviceForBlocker(
  services: readonly PaidService[],
  blocker: { key: string; name?: string },
): PaidService | undefined {
  const key = textOf(recordOf(blocker).key).trim().toLowerCase();
  const scoreOf = intentScorer(recordOf(blocker).name);
  const resolves = (entry: string) =>
    (key !== "" && entry.trim().toLowerCase() === key) ||
    (!entry.includes(":") && scoreOf(entry) >= SERVICE_MATCH_THRESHOLD);
  return availableOf(services)
    .filter((service) => textsOf(service.blockers).some(resolves))
    .toSorted(ownTeamFirst)[0];
}

function availableOf(services: unknown): PaidService[] {
  return listOf(services).filter((service): service is PaidService => recordOf(service).available === true);
}

function fitsPosition(service: PaidService, position_id: string | undefined): boolean {
  return position_id !== undefined && textsOf(service.positions).includes(position_id);
}

function ownTeamFirst(a: PaidService, b: PaidService): number {
  return Number(b.provider_label === "plenvaro_team") - Number(a.provider_label === "plenvaro_team");
}

function byId(a: PaidService, b: PaidService): number {
  return textOf(a.id).localeCompare(textOf(b.id));
}
