import { type ApprovalItem, isOpenApproval } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";
import { type AccessHost, mayDecideSetup, pickSetupHolder } from "./access.ts";
import { connectCard, type ConnectionNeed, targetCard } from "./card-forms.ts";
import type { CardRecords } from "./card-records.ts";
import { connectionDeskOf } from "./connection-desk.ts";
import { changeFields, SAID_BY_AGENT, withProposals } from "./fields.ts";
import { type ResearchCache, researchFields } from "./research.ts";
import type { SetupAsk, SetupField, SetupTarget, SetupValues } from "./setup-target.ts";

/** What the steps of a setup card work with. */
export interface SetupContext {
  brand: Brand;
  host: AccessHost;
  records: CardRecords;
  researchCache: ResearchCache;
  target: (id: string) => SetupTarget | undefined;
}

export interface TargetAsk extends SetupAsk {
  suggestions?: SetupValues;
  reasons?: SetupValues;
  isChange?: boolean;
  /** What an earlier card had prepared. */
  prepared?: SetupField[];
}

/** One card for all of them together. */
export async function askConnections(
  context: SetupContext,
  ask: SetupAsk,
  services: readonly string[],
  isReauth: boolean,
): Promise<ApprovalItem | undefined> {
  const open = context.records.openCard(
    (payload) =>
      payload.form === "connect_request" &&
      services.every((service) => payload.needs.some((need) => need.service === service)),
  );
  if (open) return context.records.join(open, ask);
  const connections = await connectionDeskOf(context.brand);
  const needs = services.map((service): ConnectionNeed => ({
    service,
    label: connections.labelOf(service) ?? service,
    ...(isReauth && { state: "reauth" }),
  }));
  const card = connectCard({ ...ask, ...ask.actor }, { form: "connect_request", needs, why: ask.why ?? "" });
  return issue(context, card, ask);
}

/** Nothing when the setting is there already, or nobody can set it. */
export async function askTarget(context: SetupContext, id: string, ask: TargetAsk): Promise<ApprovalItem | undefined> {
  const wanted = context.target(id);
  if (!wanted || (!ask.isChange && (await wanted.satisfied()))) return undefined;
  const receiver = receiverOf(context, wanted, ask.actor);
  if (!receiver) return undefined;
  const { target, person_id, role_id } = receiver;
  const open = context.records.openCard((payload) => payload.form === "setup" && payload.target === target.id);
  if (open) return context.records.join(open, ask);
  const prepared = await fieldsFor(context, target, ask);
  if (!prepared) return undefined;
  const card = targetCard({ ...ask, ...ask.actor, person_id, role_id }, target, {
    form: "setup",
    target: target.id,
    why: ask.why || target.why || "",
    change: ask.isChange === true,
    ...prepared,
  });
  return issue(context, card, ask);
}

async function issue(
  { brand, records }: SetupContext,
  input: Parameters<Brand["cards"]["propose"]>[0],
  ask: SetupAsk,
): Promise<ApprovalItem | undefined> {
  const card = await brand.cards.propose(input);
  return isOpenApproval(card) ? records.join(card, ask) : undefined;
}

async function fieldsFor({ brand, researchCache: cache }: SetupContext, target: SetupTarget, ask: TargetAsk) {
  const { suggestions = {}, reasons = {}, isChange, prepared, actor } = ask;
  if (prepared) return { fields: prepared };
  const { noGuess } = target;
  const fields = [...(await target.fields())];
  if (isChange) {
    const changed = changeFields(fields, suggestions, { noGuess, reasons });
    return changed && { fields: changed };
  }
  const suggested = withProposals(fields, suggestions, { noGuess, reasons, source: SAID_BY_AGENT });
  const research = await researchFields(brand, { target, fields: suggested, actor, cache });
  return {
    fields: research.fields.map((field) =>
      field.required && !field.suggested ? { ...field, needs_you: true as const } : field,
    ),
    research_note: research.failure,
  };
}

/** The run's own person where they may set it, and otherwise whoever may. */
function receiverOf(
  { host, ...context }: SetupContext,
  target: SetupTarget,
  { person_id, role_id }: SetupAsk["actor"],
) {
  const smaller = target.alternative === undefined ? undefined : context.target(target.alternative);
  if (host.mayDecide(person_id)) {
    if (mayDecideSetup(host, target, person_id).ok) return { target, person_id, role_id };
    if (smaller && mayDecideSetup(host, smaller, person_id).ok) return { target: smaller, person_id, role_id };
  }
  const picked = pickSetupHolder(host, target, context.target);
  return picked && { target: picked.target, person_id: picked.holder.person_id, role_id: picked.holder.role_id };
}
