import {
  type ComposeInput,
  type HeldSend,
  isDeskRoute,
  type MessageStore,
  POSITION_OF_ROUTE,
  positionForKind,
  type SenderRule,
} from "@plenvaro/channels/messages";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import type { HeldSends } from "../compose/held-sends.ts";

type Recipients = Pick<ComposeInput, "to" | "cc" | "bcc">;

const RECIPIENT_ERASED = "有一位收件人的资料被清除了，这封没有发。看一眼再重发。";

/**
 * Takes an address out of what the inbox keeps beside its mail, and gives the number of records. A draft or hold that
 * was for nobody else goes whole. No hold that named the address is sent afterwards, not even to the others.
 */
export async function eraseAddress(store: MessageStore, holds: HeldSends, address: string): Promise<number> {
  const isTheirs = (text: string): boolean => normalizeMailAddress(text) === address;
  const namesThem = ({ to = [], cc = [], bcc = [] }: Recipients): boolean =>
    [...to, ...cc, ...bcc].some(({ email }) => isTheirs(email));
  const others = (list: Recipients["to"] = []) => list.filter(({ email }) => !isTheirs(email));
  const withoutThem = ({ to, cc, bcc }: Recipients) => ({ to: others(to), cc: others(cc), bcc: others(bcc) });

  const drafts = store.drafts().filter(namesThem);
  const rules = store.senderRules().filter((rule) => isTheirs(rule.sender) && handsToDesk(rule));
  const deletedRules = store.deletedSenderRules().filter(({ rule }) => isTheirs(rule.sender));
  const trusted = store.trustedSenders().filter(isTheirs);
  store.transaction(() => {
    for (const draft of drafts) {
      const rest = withoutThem(draft);
      if (rest.to.length > 0) store.putDraft({ ...draft, ...rest });
      else store.deleteDraft(draft.id);
    }
    for (const { id } of rules) store.deleteSenderRule(id);
    for (const { rule } of deletedRules) store.dropDeletedSenderRule(rule.id);
    for (const sender of trusted) store.distrustSender(sender);
  });

  async function stop(held: HeldSend): Promise<void> {
    const rest = withoutThem(held.input);
    if (held.card || rest.to.length === 0) await holds.undo(held.id);
    else holds.fail({ ...held, input: { ...held.input, ...rest } }, held.error ?? RECIPIENT_ERASED);
  }

  const held = store.heldSends().filter(({ input }) => namesThem(input));
  const stoppable = held.filter((one) => !holds.mayHaveLeft(one));
  // All at once: none may be released while another is waited for.
  await Promise.all(stoppable.map(stop));
  // Such a hold is what keeps its mail from being sent a second time.
  if (stoppable.length < held.length) throw new Error("A mail to them is under way. Erase again once it is settled.");
  return drafts.length + rules.length + deletedRules.length + trusted.length + held.length;
}

/** Any other rule keeps the sender's mail away from the agents. It is a block, and stays. */
function handsToDesk({ route, position_id, kind }: SenderRule): boolean {
  if (route !== undefined) return isDeskRoute(route);
  const position = position_id ?? (kind && positionForKind(kind));
  return Object.values(POSITION_OF_ROUTE).some((desk) => desk === position);
}
