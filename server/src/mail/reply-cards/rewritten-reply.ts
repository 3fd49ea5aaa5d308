import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { textsOf } from "@plenvaro/contracts/lenient";
import type { Drafted, RevisionContext } from "../../cards/revision/rewriter.ts";
import type { MailSlots, RelayRefusal } from "../slots.ts";

/** Has the model write a reply anew. What a marketplace would refuse goes back to it once, and then stays off the card. */
export async function rewriteReply(slots: MailSlots, context: RevisionContext): Promise<Drafted> {
  const { recipients, body } = membersOf(context.item.payload);
  const refusalOf = async (written: Drafted): Promise<RelayRefusal | undefined> => {
    if (!written.ok) return undefined;
    const { text, subject = textOf(membersOf(body).subject) ?? "" } = written.draft;
    return slots.relayRefusal?.({ recipients: textsOf(recipients), subject, body: text });
  };

  const first = await context.write(context.promptLines);
  const refusal = await refusalOf(first);
  if (!refusal) return first;
  const asked = [...context.bodyLines, "", refusal.rewrite_instruction, "", ...context.judgeTail()];
  const second = await context.write(asked);
  if (await refusalOf(second)) return { ok: false, message: `${refusal.note}重写的也不符合，卡没动。` };
  return second;
}
