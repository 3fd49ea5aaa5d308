/*
 * Reads a payload's `after`, and in places its `before` or the payload itself, into short typed
 * texts for a card. familyHighlights walks the FAMILIES table, skips the entries whose kinds don't
 * fit, and flattens what the others return. Readers may hand back false, undefined or raw unknown
 * values, since one check in that loop lets through nothing but non-empty strings. Several entries
 * can apply to one card and nothing merges their results; the order of the table and of each
 * reader's keys is the order of the highlights.
 */
import { listOf, numberOf, recordOf, textsOf } from "@plenvaro/contracts/lenient";
import type { Highlight } from "../deck-card.ts";
import { type Fields, firstText } from "../fields.ts";
import { changeKindsIn } from "../keys/card-kinds.ts";
import { FALLBACK_CURRENCY, moneyText } from "../money.ts";

/** The texts by type of highlight, in their order. Whatever is no text gives none. */
type Found = Record<string, unknown>;

interface Family {
  /** The kinds of change that it reads. Without them, all. */
  kinds?: readonly string[];
  read(after: Fields, kind: string, payload: Fields): Found;
}

const HANDOFF_TRIAGE: readonly unknown[] = ["customer_question", "customer_issue", "complaint", "partnership"];

const FAMILIES: readonly Family[] = [
  { kinds: ["price_change", "inventory_adjust", "reship", "shop_op"], read: shopHighlights },
  { read: kolHighlights },
  {
    kinds: changeKindsIn("social"),
    read: (after, kind) => ({
      channel: firstText(after.channel_label, after.channel),
      scheduled: (kind === "social_post" || kind === "community_broadcast") && after.scheduled_at,
      member: kind === "community_membership" && firstText(after.member_handle, after.handle),
      stage: kind === "community_moderation" && firstText(after.action_label, after.action),
    }),
  },
  {
    kinds: changeKindsIn("site"),
    read: (after, kind) => ({
      gaps: kind === "launch_check" && gapsText(after),
      preview: after.preview_url,
      site_target: firstText(
        after.template_label,
        after.notification_type,
        after.app_name,
        after.app_id,
        after.theme_name,
      ),
    }),
  },
  {
    kinds: changeKindsIn("ads"),
    read: (after, kind) => ({
      platform: firstText(after.platform_label, after.platform),
      spend_gate: after.spend_gate_note,
      stop_loss: kind === "pause_ad" && firstText(after.stop_loss_reason, after.reason_label, after.reason),
      break_even: kind === "pause_ad" && after.break_even_note,
    }),
  },
  { read: pressHighlights },
  {
    kinds: ["design_request", "design_brief", "design_variant", "asset_publish"],
    // `n` is made a string here because familyHighlights drops numbers: 3 would vanish, "3" is
    // shown.
    read: (after, kind) => ({
      spec: firstText(after.spec_label, after.spec_id),
      variants: kind === "design_variant" && numberOf(after.n)?.toString(),
      no_image_model: kind === "design_variant" && after.no_image_model_reason,
      picked_by: kind === "asset_publish" && firstText(after.picked_by_label, after.picked_by),
      design_note: (kind === "design_variant" || kind === "asset_publish") && after.design_note,
    }),
  },
  {
    // Without kinds this runs for each card, so the triage value alone decides whether a handoff
    // can show.
    read: (after) => ({
      handoff: HANDOFF_TRIAGE.includes(after.triage) && firstText(after.route_to_label, after.route_to_role),
    }),
  },
];

/** What each trade looks for first on a card. */
export function familyHighlights(payload: Fields): Highlight[] {
  const kind = firstText(payload.kind) ?? "";
  const after = recordOf(payload.after);
  const highlights: Highlight[] = [];
  for (const family of FAMILIES) {
    // A payload without a kind is read as "", and the entries without a list still run for it.
    if (family.kinds && !family.kinds.includes(kind)) continue;
    const found = family.read(after, kind, payload);
    for (const type in found) {
      const text = found[type];
      if (typeof text === "string" && text !== "") highlights.push({ type, text });
    }
  }
  return highlights;
}

function shopHighlights(after: Fields, _kind: string, payload: Fields): Found {
  const [from, to] = [numberOf(recordOf(payload.before).price), numberOf(after.price)];
  const delta = numberOf(after.delta);
  // Zero counts as a value: a price from 0 to 5 gives "0 → 5". A delta of 3 gives "+3", one of -2
  // gives "-2" and one of 0 gives "0".
  return {
    price: from !== undefined && to !== undefined && `${from} → ${to}`,
    stock: delta !== undefined && `${delta > 0 ? "+" : ""}${delta}`,
    tracking: qualified(after.carrier, after.tracking_number),
  };
}

/** A press release, or a post on somebody else's board. */
function pressHighlights(after: Fields, kind: string): Found {
  if (kind === "press_release") {
    // A figure_count that is 0 or absent gives no facts. With 5 figures of which 3 are cited the
    // text starts with "3/5", and an absent cited_count is taken as 0.
    const [cited, figures] = [numberOf(after.cited_count), numberOf(after.figure_count)];
    return { facts: figures && `${cited ?? 0}/${figures} 个数字有出处`, embargo: after.embargo_until };
  }
  const objections = textsOf(recordOf(after.rules_checked).reasons);
  // An empty list of objections joins to "", which familyHighlights drops.
  return { venue: qualified(after.platform, after.venue), venue_rules: objections.join("、") };
}

/** Nothing without the name. */
function qualified(qualifier: unknown, name: unknown): string | undefined {
  const [first, second] = [firstText(qualifier), firstText(name)];
  // With both, the text is "a · b"; a name without a qualifier stands alone.
  return first && second ? `${first} · ${second}` : second;
}

function kolHighlights(after: Fields, kind: string, payload: Fields): Found {
  const name = firstText(after.creator_name, payload.creator_name);
  // `??` rather than `||`, so that a score of 0 in `after` isn't replaced by the payload's.
  const score = numberOf(after.creator_score) ?? numberOf(payload.creator_score);
  // The number of suppressed recipients shows only if the check was made and no recipient is
  // missing. An empty list then gives "0", which as a string still gets through.
  const isScreened = after.suppression_checked === true && after.recipient_missing !== true;
  return {
    creator: name && score !== undefined ? `${name} · ${score}` : name,
    stage: firstText(after.stage_label, after.review_label),
    suppressed: kind === "kol_outreach" && isScreened && String(listOf(after.suppressed).length),
    attribution: kind === "kol_tracked_link" && attributionText(after),
  };
}

function attributionText(after: Fields): string | undefined {
  const [orders, amount] = [numberOf(after.orders), numberOf(after.revenue)];
  // Zero orders or zero revenue still show; a missing figure drops the whole text rather than pass
  // for zero.
  if (orders === undefined || amount === undefined) return undefined;
  return `${orders} 单 · ${moneyText({ amount, currency: firstText(after.currency) ?? FALLBACK_CURRENCY })}`;
}

function gapsText(after: Fields): string | undefined {
  const blockers = numberOf(after.blockers);
  // Blockers must be known, while warnings fall back to 0: 2 blockers alone give "2 项买不成 · 0
  // 项迟早出事".
  return blockers === undefined ? undefined : `${blockers} 项买不成 · ${numberOf(after.warnings) ?? 0} 项迟早出事`;
}
