/*
 * Turns the channel's verdict on a mail into one status entry on its matter and, if a person has
 * to look, an alert for the holder of the assignment. The inbound event's id ties both to the
 * mail.
 */
import type { InboundEvent } from "@plenvaro/channels/delivery";
import { textOf } from "@plenvaro/contracts/cards";
import type { Assignment } from "@plenvaro/roles";
import type { Matter, Work } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import { notifications } from "../../notifications/feature.ts";
import { EMAIL_ACTOR } from "../mail-context.ts";

/** Says on the timeline why a mail gets no draft, and tells its holder where somebody has to look. It may run again. */
export function noteWithoutReply(
  brand: Brand,
  work: Work,
  { event, matter, holder }: { event: InboundEvent; matter: Matter; holder: Assignment },
): void {
  const { summary, needs_human_review } = event.channel_meta ?? {};
  const what = textOf(summary) ?? "这封信不用回";
  const ref = { type: "inbound_event", id: event.id };
  // Looks for a status entry with this event's id among those listed, at most 20, so that a repeat
  // doesn't write it again.
  const wasSaid = work.store
    .listMatterEvents(matter.id, { limit: 20 })
    .some((entry) => entry.kind === "status" && entry.ref?.id === ref.id);
  if (!wasSaid)
    work.appendEvent(matter.id, { kind: "status", text: `${what}。AI 不写回信。`, actor: EMAIL_ACTOR, ref });
  // Only a real true counts; a missing flag or other value sends no alert.
  if (needs_human_review !== true) return;
  // Reached on a repeat too, with the same key for the same event.
  brand.server.shared(notifications).notify({
    workspace_id: brand.id,
    person_id: holder.person_id,
    category: "alert",
    text: `${what}，需要你看一眼`,
    href: `/matters/${encodeURIComponent(matter.id)}`,
    key: `mail_review:${event.id}`,
  });
}
