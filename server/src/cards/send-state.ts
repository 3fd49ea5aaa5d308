import type { SendState } from "@plenvaro/contracts/cards";
import type { Brand } from "../assembly/brand.ts";

export const SEND_STATE_EVENT = "approval.send_state";

export type SendReport = {
  state: SendState;
  /** It goes into the event log: a sentence of our own, never a provider's answer or a recipient. */
  reason?: string;
  /** Where what was sent can be seen. */
  link?: string;
};

/** Tells the timeline of a card's matter how its send stands. Each state is written once, however often it is told. */
export function reportSendState({ events }: Pick<Brand, "events">, card_id: string, send: SendReport): void {
  const { state, reason, link } = send;
  events.append({
    type: SEND_STATE_EVENT,
    actor: { kind: "system", id: "sending" },
    subject: { type: "approval_item", id: card_id },
    payload: { state, ...(reason && { reason }), ...(link && { link }) },
  });
}
