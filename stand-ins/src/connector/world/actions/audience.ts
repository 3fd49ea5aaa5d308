/*
 * Adds people to mailing list segments and records WhatsApp messages, both by appending to lists
 * in `state`. The two WhatsApp actions each build a message and end in `sent`, which stamps the
 * time, stores the message and shapes the reply.
 */
import { type ActionContext, type StandInAction, writing } from "../action.ts";
import { optionalList, requiredText } from "../inputs.ts";
import type { StandInWhatsapp } from "../state.ts";

/** The mailing list and the WhatsApp number. */
export const AUDIENCE_ACTIONS: readonly StandInAction[] = [
  writing("mailing_list.add_to_segment", (input, { state, now }) => {
    const segment = requiredText(input, "segment");
    const email = requiredText(input, "email");
    // Segment and email together are the key, compared exactly. A repeated add stores nothing and
    // gives `added: false` with the first `added_at`.
    const known = state.segments.find((member) => member.segment === segment && member.email === email);
    if (!known) state.segments.push({ segment, email, added_at: now });
    return { segment, email, added: !known, added_at: known?.added_at ?? now };
  }),

  writing("whatsapp.send_message", (input, ctx) => {
    // The id has to be given, though the stored message does not carry it.
    requiredText(input, "phone_number_id");
    const id = ctx.nextId("wa");
    const [to, body] = [requiredText(input, "to_number"), requiredText(input, "text")];
    return sent(ctx, { id, to, body, template_used: false });
  }),

  writing("whatsapp.send_template", (input, ctx) => {
    requiredText(input, "phone_number_id");
    const id = ctx.nextId("wa");
    const [to, template] = [requiredText(input, "to_number"), requiredText(input, "template_name")];
    const components = optionalList(input, "components") ?? [];
    // The trim matters when there are no components: template "hello" then gives "[hello]" without
    // a trailing space.
    const body = `[${template}] ${components.map((component) => JSON.stringify(component)).join(" | ")}`.trim();
    return sent(ctx, { id, to, body, template, template_used: true });
  }),
];

function sent({ state, now }: ActionContext, message: Omit<StandInWhatsapp, "at">): unknown {
  // The stored message keeps its body and template, which the reply leaves out.
  state.whatsapp.push({ ...message, at: now });
  return { message_id: message.id, to: message.to, template_used: message.template_used, at: now };
}
