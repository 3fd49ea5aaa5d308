import { cutText } from "../text/cut-text.ts";
import { listOf, numberOf, recordOf, recordsOf, textOf, textsOf } from "../text/lenient.ts";
import { roundCredits } from "./credits.ts";

export const SERVICE_ATTACHMENT_LIMITS = { max_bytes: 25 * 1024 * 1024, max_name: 120 } as const;

const LONGEST_ANSWER = 2000;

export interface ServiceQuestion {
  id: string;
  label_zh: string;
  required?: boolean;
  /** The longest answer. */
  max?: number;
  options?: string[];
}

export interface ServiceMilestone {
  id: string;
  label_zh?: string;
  label_en?: string;
  share_percent: number;
}

export interface ServiceMenuItem {
  id?: string;
  label_zh?: string;
  credits_per_unit: number;
  min_quantity: number;
}

/** How soon the provider takes an order, and delivers it. */
export interface ServicePromise {
  accept_hours: number;
  deliver_hours: number;
}

/** What an offer card keeps of a service, so that a later change of the catalogue doesn't change the offer. */
export interface ServiceCardSnapshot {
  id: string;
  kind: string;
  label_zh: string;
  label_en: string;
  summary_zh: string;
  summary_en: string;
  /** Who does the work; "plenvaro_team" for the maker's own team. */
  provider_label: string;
  pricing_mode: string;
  price_credits?: number;
  from_credits?: number;
  menu?: ServiceMenuItem[];
  milestones?: ServiceMilestone[];
  questions: ServiceQuestion[];
  promise: ServicePromise;
  revisions: number;
  auto_accept_hours: number;
  landing: string;
}

/** Work done by people and bought with credits, as the cloud's catalogue lists it. */
export interface PaidService extends ServiceCardSnapshot {
  available: boolean;
  /** Phrases that ask for the service. */
  intents: string[];
  positions: string[];
  /** What it resolves: keys of blockers, or phrases. */
  blockers?: string[];
}

export interface RequirementAnswer {
  question_id: string;
  answer: string;
}

export type RequirementsResult =
  | { ok: true; requirements: RequirementAnswer[] }
  | { ok: false; field: "requirements"; message: string };

const SNAPSHOT_FIELDS = [
  "id",
  "kind",
  "label_zh",
  "label_en",
  "summary_zh",
  "summary_en",
  "provider_label",
  "pricing_mode",
  "price_credits",
  "from_credits",
  "menu",
  "milestones",
  "questions",
  "promise",
  "revisions",
  "auto_accept_hours",
  "landing",
] satisfies (keyof ServiceCardSnapshot)[];

/** The answers to a service's questions, in their order, or the first thing that is wrong with them. */
export function normalizeServiceRequirements(
  service: Pick<PaidService, "questions">,
  raw: unknown,
): RequirementsResult {
  const answers = new Map<unknown, string>();
  for (const { question_id, answer } of recordsOf(raw)) {
    if (typeof question_id === "string" && typeof answer === "string") answers.set(question_id, answer.trim());
  }
  const requirements: RequirementAnswer[] = [];
  for (const question of recordsOf(recordOf(service).questions)) {
    const answer = answers.get(question.id) ?? "";
    const message = answerProblem(question, answer);
    if (message) return { ok: false, field: "requirements", message };
    if (answer) requirements.push({ question_id: textOf(question.id), answer });
  }
  return { ok: true, requirements };
}

/** Whether the milestones split a price into whole percents that add up to all of it. */
export function serviceMilestonesOk(milestones: readonly ServiceMilestone[]): boolean {
  const rows = listOf(milestones).map(recordOf);
  const shares = rows.map((row) => numberOf(row.share_percent) ?? 0);
  return (
    new Set(rows.map((row) => row.id)).size === rows.length &&
    shares.every((share) => Number.isInteger(share) && share >= 1) &&
    shares.reduce((sum, share) => sum + share, 0) === 100
  );
}

/** The least that the service costs; nothing when it is priced only on request. */
export function serviceStartCredits(
  service: Pick<PaidService, "pricing_mode" | "price_credits" | "from_credits" | "menu">,
): number | undefined {
  const { pricing_mode, price_credits, from_credits, menu } = recordOf(service);
  const price = numberOf(price_credits);
  if (pricing_mode === "fixed" && price !== undefined) return price;
  return numberOf(from_credits) ?? price ?? cheapestLine(recordsOf(menu));
}

export function serviceCardSnapshot(service: PaidService): ServiceCardSnapshot {
  const given = recordOf(service);
  const present = SNAPSHOT_FIELDS.filter((field) => given[field] !== undefined && given[field] !== null);
  return Object.fromEntries(present.map((field) => [field, given[field]])) as unknown as ServiceCardSnapshot;
}

/** An uploaded file's name without directories and control characters; nothing when no name is left. */
export function serviceAttachmentName(raw: unknown): string | undefined {
  const path = textOf(raw);
  const name = path
    .slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1)
    .replace(/[^ -~\u0080-\uffff]+/g, "")
    .replace(/\s+/g, " ")
    .trim();
  return ["", ".", ".."].includes(name) ? undefined : cutText(name, SERVICE_ATTACHMENT_LIMITS.max_name);
}

function answerProblem(question: Record<string, unknown>, answer: string): string | undefined {
  const label = `「${textOf(question.label_zh)}」`;
  if (!answer) return question.required === true ? `需求单缺${label}。` : undefined;
  if (answer.length > (numberOf(question.max) ?? LONGEST_ANSWER)) return `${label}写得太长了。`;
  const options = textsOf(question.options);
  return options.length > 0 && !options.includes(answer) ? `${label}只能是 ${options.join(" / ")}。` : undefined;
}

function cheapestLine(menu: Record<string, unknown>[]): number | undefined {
  const prices = menu.flatMap(({ credits_per_unit, min_quantity }) => {
    const unit = numberOf(credits_per_unit);
    return unit === undefined ? [] : [roundCredits(unit * Math.max(1, numberOf(min_quantity) ?? 1))];
  });
  return prices.toSorted((a, b) => a - b)[0];
}
