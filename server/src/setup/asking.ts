/*
 * Puts up the cards that ask a person for connections or a setting, and records which matter waits
 * for them. Each path looks for an open card first and joins it, so that one card can serve
 * several matters; otherwise it finds a receiver, builds a card and proposes it. For a setting the
 * work is split in two: draftTarget prepares the fields, which can take long, and issueTarget puts
 * the card up after looking once more for one that was opened in the meantime.
 */
import { type ApprovalItem, isOpenApproval } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";
import { type AccessHost, connectionMakerFor, mayDecideSetup, pickSetupHolder } from "./access.ts";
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
  prepared?: SetupField[] | undefined;
}

type CardInput = Parameters<Brand["cards"]["propose"]>[0];

/** One card for all of them together. */
export async function askConnections(
  context: SetupContext,
  ask: SetupAsk,
  services: readonly string[],
  isReauth: boolean,
): Promise<ApprovalItem | undefined> {
  // The open card must cover every service asked for, and may hold more. A card for a and b serves
  // an ask for a, but an ask for a and c gets a card of its own.
  const open = context.records.openCard(
    (payload) =>
      payload.form === "connect_request" &&
      services.every((service) => payload.needs.some((need) => need.service === service)),
  );
  if (open) return context.records.join(open, ask);
  const receiver = connectionMakerFor(context.host, ask.actor);
  if (!receiver) return undefined;
  const connections = await connectionDeskOf(context.brand);
  const needs = services.map((service): ConnectionNeed => ({
    service,
    label: connections.labelOf(service) ?? service,
    ...(isReauth && { state: "reauth" }),
  }));
  // The order of the spreads matters: the receiver comes last, so its person and role replace the
  // actor's, while the actor's assignment_id stays and becomes the proposer.
  const card = connectCard(
    { ...ask, ...ask.actor, ...receiver },
    { form: "connect_request", needs, why: ask.why ?? "" },
  );
  return issue(context, card, ask);
}

/** A setting to be asked for, and of whom. */
export interface TargetDraft {
  ask: TargetAsk;
  target: SetupTarget;
  person_id: string;
  role_id: string;
  /** Nothing while another card asks for it. */
  card: CardInput | undefined;
}

/** Nothing when the setting is there already, or nobody can set it. */
export async function askTarget(context: SetupContext, id: string, ask: TargetAsk): Promise<ApprovalItem | undefined> {
  const draft = await draftTarget(context, id, ask);
  return draft && issueTarget(context, draft);
}

/** The slow half of asking: it can search the web for suggestions. */
export async function draftTarget(context: SetupContext, id: string, ask: TargetAsk): Promise<TargetDraft | undefined> {
  const wanted = context.target(id);
  // A change skips the satisfied() check, which would otherwise end the ask for a setting that
  // already has a value.
  if (!wanted || (!ask.isChange && (await wanted.satisfied()))) return undefined;
  const smaller = wanted.alternative === undefined ? undefined : context.target(wanted.alternative);
  // One that is there already was not enough for the run.
  const lookup = (await smaller?.satisfied()) ? () => undefined : context.target;
  // The lookup replaces context.target, so neither the check of the run's own person nor the
  // search for another holder can pick a smaller target that is already satisfied.
  const receiver = receiverOf({ ...context, target: lookup }, wanted, ask.actor);
  if (!receiver) return undefined;
  // What an earlier card had prepared fits only the same setting.
  const draft = { ...receiver, ask: receiver.target === wanted ? ask : { ...ask, prepared: undefined } };
  // With a card already open, the fields aren't prepared, which spares the research.
  return { ...draft, card: openCardFor(context, receiver.target) ? undefined : await cardFor(context, draft) };
}

export async function issueTarget(context: SetupContext, draft: TargetDraft): Promise<ApprovalItem | undefined> {
  const open = openCardFor(context, draft.target);
  if (open) return context.records.join(open, draft.ask);
  // A draft lacks its card when another one was open at the time. If that one was closed since,
  // the card is built here, so this step can be slow as well.
  const card = draft.card ?? (await cardFor(context, draft));
  return card && issue(context, card, draft.ask);
}

function openCardFor({ records }: SetupContext, { id }: SetupTarget): ApprovalItem | undefined {
  return records.openCard((payload) => payload.form === "setup" && payload.target === id);
}

async function cardFor(
  context: SetupContext,
  { ask, target, person_id, role_id }: Omit<TargetDraft, "card">,
): Promise<CardInput | undefined> {
  // Prepared fields go in as they are, with no new suggestions or research.
  const prepared = ask.prepared ? { fields: ask.prepared } : await fieldsFor(context, target, ask);
  if (!prepared) return undefined;
  // An empty reason in the ask falls back to the target's own, because || passes over "" as well.
  return targetCard({ ...ask, ...ask.actor, person_id, role_id }, target, {
    form: "setup",
    target: target.id,
    why: ask.why || target.why || "",
    change: ask.isChange === true,
    ...prepared,
  });
}

async function issue(
  { brand, records }: SetupContext,
  input: CardInput,
  ask: SetupAsk,
): Promise<ApprovalItem | undefined> {
  const card = await brand.cards.propose(input);
  // The matter is recorded only on a card that is open after proposing. Otherwise the caller gets
  // undefined and nothing waits.
  return isOpenApproval(card) ? records.join(card, ask) : undefined;
}

async function fieldsFor({ brand, researchCache: cache }: SetupContext, target: SetupTarget, ask: TargetAsk) {
  const { suggestions = {}, reasons = {}, isChange, actor } = ask;
  const { noGuess } = target;
  const fields = [...(await target.fields())];
  // A change does no research. When changeFields gives nothing, cardFor gives no card either.
  if (isChange) {
    const changed = changeFields(fields, suggestions, { noGuess, reasons });
    return changed && { fields: changed };
  }
  // The agent's suggestions go in before the research, so that it gets to see the fields that have
  // a value already.
  const suggested = withProposals(fields, suggestions, { noGuess, reasons, source: SAID_BY_AGENT });
  const research = await researchFields(brand, { target, fields: suggested, actor, cache });
  // needs_you goes on the required fields that still have no suggestion after the research;
  // optional ones stay unmarked.
  return {
    fields: research.fields.map((field) =>
      field.required && !field.suggested ? { ...field, needs_you: true as const } : field,
    ),
    research_note: research.failure,
  };
}

/** The smaller target that this person may set in place of the other. */
export function alternativeFor(
  { host, target }: Pick<SetupContext, "host" | "target">,
  { alternative }: SetupTarget,
  person_id: string,
): SetupTarget | undefined {
  const smaller = alternative === undefined ? undefined : target(alternative);
  // Only the verdict on the target as a whole counts here; single denied fields don't rule it out.
  return smaller && mayDecideSetup(host, smaller, person_id).ok ? smaller : undefined;
}

/** The run's own person where they may set it, and otherwise whoever may. */
function receiverOf(context: SetupContext, target: SetupTarget, { person_id, role_id }: SetupAsk["actor"]) {
  const { host } = context;
  // Somebody whom cards don't reach is passed over, even if the rules would let them decide.
  if (host.mayDecide(person_id)) {
    // The full target comes before the smaller one, and the run's own role_id is kept for both.
    const own = mayDecideSetup(host, target, person_id).ok ? target : alternativeFor(context, target, person_id);
    if (own) return { target: own, person_id, role_id };
  }
  const picked = pickSetupHolder(host, target, context.target);
  return picked && { target: picked.target, person_id: picked.holder.person_id, role_id: picked.holder.role_id };
}
