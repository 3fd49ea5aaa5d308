/*
 * Proposes, finds and closes the approval cards through which the secretary puts something before
 * a person. A card is recognised by a key made of brand, form and a dedupe text, so creating and
 * closing meet only if both pass the same form and dedupe. On the way back, a card is read into
 * the form and payload that it was created with.
 */
import { ApiError } from "@plenvaro/api";
import { OPEN_APPROVAL_STATES, type ApprovalItem } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/lenient";
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import type { ClaimForm, ClaimRequest } from "@plenvaro/secretary";
import type { Brand } from "../assembly/brand.ts";

const KIND = "claim";
const PROPOSER = { kind: "agent", id: "secretary" } as const;

/** Gives the card's id. Asking again, as a listener may after a crash, gives the same card even once it is decided. */
export async function createClaim(brand: Brand, request: ClaimRequest): Promise<string> {
  const { form, payload, to, dedupe, title, summary, options } = request;
  const dedupe_key = keyOf(brand, form, dedupe);
  // No state is given, so decided and expired cards are found too and no second one is proposed.
  const [known] = brand.cards.list({ kind: KIND, dedupe_key });
  const card =
    known ??
    (await brand.cards.propose({
      schema_version: 1,
      kind: KIND,
      role_id: MEMBER_ROLE_ID,
      subject: { object: { type: "person", id: to } },
      dedupe_key,
      title,
      summary,
      ...(options && { options }),
      payload: { form, ...payload },
      evidence: { source_events: [], provenance: { seen: [] }, precheck: { fencing: "ok" } },
      proposer: PROPOSER,
      automation: {
        level_at_creation: "L1",
        auto_approved: false,
        mandate_check: { within: true, caps_hit: [] },
        sampling: { selected: false },
      },
      routing: {
        recipients: [{ person: to, via: "explicit" }],
        explicit: to,
        rule: "explicit",
        escalation: { after_hours: 24, business_hours: true, chain: [], escalated_at: [] },
        separation_of_duties: false,
      },
      priority: "queue",
    }));
  // Applies to a known card as well: a repeat with the same key fails in the same way.
  if (card.state === "blocked") throw new ApiError("invalid_input", "这段话没过卡片的检查，没能转给对方；换个说法再试");
  return card.id;
}

/** For a card whose business was settled some other way. */
export async function closeClaim(brand: Brand, form: ClaimForm["form"], dedupe: string): Promise<void> {
  // Only open cards are expired, so a decision already made stays as it is. With no open card
  // nothing happens.
  const open = brand.cards.list({ kind: KIND, dedupe_key: keyOf(brand, form, dedupe), state: OPEN_APPROVAL_STATES });
  for (const { id } of open) await brand.cards.expireNow(id, "settled_elsewhere");
}

/** As the secretary wrote it, whatever was edited since. Nothing for anybody else's card. */
export function formOf({ kind, proposer, payload }: ApprovalItem): ClaimForm | undefined {
  // Both kind and proposer must match, since the payload is cast to a claim form below without a
  // further check.
  if (kind !== KIND || proposer.kind !== PROPOSER.kind || proposer.id !== PROPOSER.id) return undefined;
  const { form, ...members } = recordOf(payload);
  return { form, payload: members } as ClaimForm;
}

function keyOf(brand: Brand, form: ClaimForm["form"], dedupe: string): string {
  // For brand "b1", form "notice" and dedupe "q7:declined" the key is "b1:notice:q7:declined".
  return [brand.id, form, dedupe].join(":");
}
