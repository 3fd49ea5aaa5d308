/*
 * Reads single orders and products, and answers for the mail account and its labels. `allLabels`
 * is the shared view for listing, creating and applying labels: the system's own first, then those
 * in `state.labels`. A label created here is appended to that list, so a later modify call accepts
 * its id.
 */
import { GMAIL_ACTIONS, SYSTEM_LABELS } from "@plenvaro/channels/gmail";
import { StandInError } from "../../../stand-in-error.ts";
import { reading, type StandInAction, writing } from "../action.ts";
import { optionalTexts, requiredText, requiredTexts } from "../inputs.ts";
import { labelsOf, messageOf, SUPPORT_ADDRESS } from "../mail.ts";
import { orderOf, productOf, type StandInState } from "../state.ts";

/** What runs read by id, and what the mailbox sync asks of a Gmail account beside its mail. */
export const RECORD_ACTIONS: readonly StandInAction[] = [
  reading("shopify.get_order", (input, { state }) => structuredClone(orderOf(state, requiredText(input, "order_id")))),
  reading("shopify.get_product", (input, { state }) => ({ ...productOf(state, requiredText(input, "product_id")) })),

  reading(GMAIL_ACTIONS.profile, () => ({ emailAddress: SUPPORT_ADDRESS })),
  reading(GMAIL_ACTIONS.listSendAs, () => ({ sendAs: [{ sendAsEmail: SUPPORT_ADDRESS, isPrimary: true }] })),
  reading(GMAIL_ACTIONS.listLabels, (_input, { state }) => ({ labels: allLabels(state) })),

  writing(GMAIL_ACTIONS.createLabel, (input, { state, nextId }) => {
    const name = requiredText(input, "name");
    // A system label's id is also its name, so a new label can't take one, whatever the case of
    // its letters.
    if (allLabels(state).some((label) => label.name.toLowerCase() === name.toLowerCase())) {
      throw new StandInError("conflict", `标签已存在：${name}`, { name });
    }
    const label = { id: nextId("label"), name };
    state.labels.push(label);
    return { ...label };
  }),

  writing(GMAIL_ACTIONS.modify, (input, { state }) => {
    // Messages are looked up and label ids checked before the first write, so one unknown label
    // leaves all the messages as they were.
    const messages = requiredTexts(input, "messageIds").map((id) => messageOf(state, id));
    const added = optionalTexts(input, "addLabelIds") ?? [];
    // `new Set(undefined)` is empty, so a call without `removeLabelIds` removes nothing.
    const removed = new Set(optionalTexts(input, "removeLabelIds"));
    const known = new Set(allLabels(state).map(({ id }) => id));
    const unknown = [...added, ...removed].find((id) => !known.has(id));
    if (unknown !== undefined) throw new StandInError("invalid_input", `没有这个标签：${unknown}`, { label: unknown });
    for (const message of messages) {
      // Removal comes last, so an id that is both added and removed ends up absent. A message with
      // A and B, given B and C and losing A, ends with B and C, and B is not doubled.
      message.label_ids = [...new Set([...labelsOf(message), ...added])].filter((id) => !removed.has(id));
    }
    return {};
  }),
];

function allLabels({ labels }: StandInState): { id: string; name: string }[] {
  // Labels are copied, so changing a listed one does not touch the state.
  return [...Array.from(SYSTEM_LABELS, (id) => ({ id, name: id })), ...labels.map((label) => ({ ...label }))];
}
