import { isOwnMessage } from "@plenvaro/channels/messages";
import type { ApprovalInput } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { JsonFileForm } from "@plenvaro/core";
import type { Brand } from "../../assembly/brand.ts";
import { IMPORTED_AT_FILE, mail } from "../feature.ts";

const FORM: JsonFileForm<{ at: string }> = {
  initial: { at: "" },
  parse: (json) => ({ at: textOf(membersOf(json).at) ?? "" }),
};

const MAY_BE_ANSWERED = "这封信在数据导入之前就来了，可能已经回过：先看一眼「已发送」，再决定发不发。";

export function noteMailImport(brand: Brand): void {
  brand.openJsonFile(IMPORTED_AT_FILE, FORM).write({ at: brand.clock.now() });
}

/**
 * An imported mailbox is read again from where its package had got to, and the server that made the package may have
 * answered those mails since. So a reply to one from before the import is always a person's to decide.
 */
export async function guardImportedReply(brand: Brand, draft: ApprovalInput): Promise<ApprovalInput> {
  const thread = (await brand.use(mail)).messages.thread(textOf(membersOf(draft.payload).thread_ref) ?? "");
  const answered = thread.findLast((record) => !isOwnMessage(record));
  const { at } = brand.openJsonFile(IMPORTED_AT_FILE, FORM).read();
  const mayBeAnswered = answered !== undefined && Date.parse(answered.date) <= Date.parse(at);
  if (!mayBeAnswered) return draft;
  const { automation, routing } = draft;
  const recipients = routing.recipients.map((one) => ({ ...one, reason: MAY_BE_ANSWERED + (one.reason ?? "") }));
  return {
    ...draft,
    automation: { ...automation, level_at_creation: "L1" },
    routing: { ...routing, recipients },
  };
}
