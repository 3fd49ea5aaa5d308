/*
 * Builds the card that one viewer gets from a stored approval item and a context. projectCard
 * first masks the values of a secret field and derives the card from that masked copy; `wiring`
 * alone is asked for with the stored item. The actions are settled before the verb keys and
 * labels, which are made for just those actions. The entity chips come before the detail, which
 * takes their names and the number of withheld records. The detail's payload and diff go through
 * stripSecrets as well.
 */
import { type ApprovalItem, isOpenApproval, type JsonObject } from "@plenvaro/contracts";
import { effectiveExpiresAt } from "@plenvaro/contracts/cards";
import { recordOf } from "@plenvaro/contracts/lenient";
import { contentVariantsOf } from "../content/content-variants.ts";
import type { CardDetail, CardWiring, DeckCard } from "../deck-card.ts";
import { buildDetailSections } from "../detail/detail-sections.ts";
import { isHiddenKey, stripSecrets } from "../detail/strip-secrets.ts";
import type { Names } from "../detail/values.ts";
import { type Fields, firstText } from "../fields.ts";
import { actionsOf, byAction, type CardAction, formLabels, labelsFor } from "../keys/actions.ts";
import { categoryKey, layoutFor } from "../keys/card-kinds.ts";
import { verbKey } from "../keys/verbs.ts";
import { chatOf } from "./chat.ts";
import { entityChipsOf, evidenceChipsOf } from "./chips.ts";
import type { ProjectionContext } from "./context.ts";
import { highlightsOf } from "./highlights.ts";
import { optionsOf, originalOf, priorityBandOf, routedNoteOf, sourceOf } from "./item-facts.ts";

/** Stands for the value of a field that is a secret itself. */
const WITHHELD = "（已隐藏）";

/** A card as one viewer sees it. It holds no secret of its payload, and no decision token but the viewer's. */
export function projectCard(stored: ApprovalItem, context: ProjectionContext): DeckCard {
  // Has to come first: highlights, chips and options below read the payload and evidence, and from
  // `stored` they would get the unmasked before and after.
  const item = withoutSecretValues(stored);
  const { kind } = item;
  const { label, viewer } = context;
  const payload = recordOf(item.payload);
  const change_kind = kind === "staged_change" ? firstText(payload.kind) : undefined;
  const layout = layoutFor(kind, change_kind);
  // Without riskOf, or without an answer from it, the card counts as low, and priorityBandOf works
  // with that too.
  const risk_class = context.riskOf?.(item) ?? "low";
  const wiring = context.wiring?.(stored);
  const actions = offeredActions(item, wiring, viewer);
  const { chips, dropped } = entityChipsOf(item, label);
  const { routed_note, reconfirm } = routedNoteOf(item);
  return {
    id: item.id,
    version: item.revision,
    decision_token: tokenOf(item, viewer),
    kind,
    change_kind,
    layout,
    category_key: categoryKey(kind, change_kind),
    verb_keys: byAction(actions, (action) => verbKey(layout, action, kind)),
    status: item.state,
    priority: item.priority,
    priority_band: priorityBandOf(item, risk_class, context.now),
    risk_class,
    title: item.title,
    summary: item.summary,
    content_variants: contentVariantsOf(item),
    position_id: context.position_id,
    role_id: item.role_id,
    channel: firstText(payload.channel, recordOf(payload.after).channel),
    source: sourceOf(item),
    highlights: highlightsOf(item, label),
    evidence_chips: evidenceChipsOf(item, label),
    entity_chips: chips,
    available_actions: actions,
    action_labels: Object.assign(labelsFor(kind, actions), formLabels(kind, firstText(payload.form), actions)),
    wiring,
    options: optionsOf(item),
    routed_note,
    reconfirm,
    chat: chatOf(item, payload),
    original: originalOf(item),
    due_at: item.due_at,
    expires_at: effectiveExpiresAt(item),
    detail: detailOf(item, { label, chips }, dropped),
    dedupe_key: item.dedupe_key,
    snooze_count: item.snooze_count ?? 0,
    merge_count: 1,
  };
}

/** "approve" isn't offered where it would be refused, or where nothing would come of it. */
function offeredActions(item: ApprovalItem, wiring: CardWiring | undefined, viewer: string | undefined): CardAction[] {
  const { routing, proposer } = item;
  // A notice keeps "approve" on offer even where the change isn't wired.
  const leadsNowhere = wiring?.state === "not_wired" && !wiring.notice;
  // Three things must hold: the routing separates duties, a person made the proposal, and that
  // person is the viewer. Where duties aren't separated, proposers keep "approve" on their own
  // cards.
  const isOwnProposal = routing.separation_of_duties && proposer.kind === "person" && proposer.id === viewer;
  return actionsOf(item).filter((action) => action !== "approve" || !(leadsNowhere || isOwnProposal));
}

function tokenOf(item: ApprovalItem, viewer: string | undefined): string | undefined {
  // An item that is no longer open gives no token, even if one was delivered.
  if (!isOpenApproval(item)) return undefined;
  // The last delivery sent to this viewer wins: after two sent ones and a later one with another
  // status, the second's token is taken. No match gives undefined.
  return item.deliveries.findLast(({ to, status }) => to === viewer && status === "sent")?.decision_token;
}

function detailOf(item: ApprovalItem, names: Names, dropped_refs: number): CardDetail {
  const { precheck, citations = [] } = item.evidence;
  // Stripped before anything is built, since the same copies go into the detail directly and into
  // its sections.
  const payload = withoutSecrets(item.payload);
  const diff = item.evidence.diff && withoutSecrets(item.evidence.diff);
  return {
    payload,
    precheck,
    citations,
    links: item.links,
    created_at: item.created_at,
    updated_at: item.updated_at,
    proposer: item.proposer,
    enrichment: { dropped_refs },
    diff,
    sections: buildDetailSections({ payload, diff, precheck, citations, outward_check: item.outward_check }, names),
  };
}

function withoutSecrets(value: unknown): Fields {
  return recordOf(stripSecrets(value));
}

/** A change of the field "api_token" has its secret under `before` and `after`, where no key gives it away. */
function withoutSecretValues(item: ApprovalItem): ApprovalItem {
  const { field } = recordOf(item.payload);
  // An item whose field is absent, not a string or not hidden comes back as it is, without a copy.
  if (typeof field !== "string" || !isHiddenKey(field)) return item;
  // These two texts are left out whole, since masking `before` and `after` wouldn't reach a value
  // quoted in them.
  const { diff_text: _text, diff_summary: _summary, ...rest } = item.payload as JsonObject;
  const diff = { before: WITHHELD, after: WITHHELD };
  // A new object, so the stored item keeps its values. The evidence gets a diff even where it had
  // none, so such a card also shows the evidence.diff chip.
  return { ...item, payload: { ...rest, ...diff }, evidence: { ...item.evidence, diff } };
}
