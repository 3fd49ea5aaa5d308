/*
 * Keeps the per-mailbox mail settings in the mailbox JSON file, one map for each setting, keyed by
 * connection id. Reads go through `get`, which asks the file anew on each call, so no copy is held
 * here. Writes go through `store`, which replaces one entry and skips a write that changes
 * nothing. `change` adds the `onChange` call on top; send holds and remembered aliases use `store`
 * directly and so stay silent.
 */
import { isDeepStrictEqual } from "node:util";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { JsonFile } from "@plenvaro/core";
import type { MailboxState, MailSetting, SenderHold } from "./mailbox-file.ts";

const SENDER_NAME_CHARS = 120;

type ValueOf<Setting extends MailSetting> = NonNullable<MailboxState[Setting]>[string];

export interface MailboxSettings {
  sender_name?: string | undefined;
  /** An alias to send as. */
  send_as?: string | undefined;
  /** Nothing is moved, flagged or filed in the mailbox. */
  shadow_mode: boolean;
  /** Whether a confident answer may leave without a person. */
  direct_reply: boolean;
  /** Whether we file what we sent. Some providers do that themselves. */
  sent_copy: boolean;
}

export type MailSettings = ReturnType<typeof createMailSettings>;

/** `onChange` is called for what the mail channels are built from, and only when it really changed. */
export function createMailSettings(file: JsonFile<MailboxState>, onChange: () => void) {
  // Going through a Map finds own entries only. Indexing the plain object with an id such as
  // "constructor" would return an inherited member.
  const get = <Setting extends MailSetting>(setting: Setting, id: string) =>
    new Map(Object.entries(file.read()[setting] ?? {})).get(id) as ValueOf<Setting> | undefined;

  const store = <Setting extends MailSetting>(setting: Setting, id: string, value?: ValueOf<Setting>): boolean => {
    // A missing entry reads as undefined, so clearing what was never set writes nothing and
    // announces nothing.
    if (isDeepStrictEqual(get(setting, id), value)) return false;
    const state = file.read();
    const others = Object.entries(state[setting] ?? {}).filter(([other]) => other !== id);
    file.write({ ...state, [setting]: Object.fromEntries(value === undefined ? others : [...others, [id, value]]) });
    return true;
  };

  const change = <Setting extends MailSetting>(setting: Setting, id: string, value?: ValueOf<Setting>): void => {
    if (store(setting, id, value)) onChange();
  };

  const knownMailSendAs = (id: string): string[] => get("mail_send_as_known", id) ?? [];

  return {
    settingsOf: (id: string): MailboxSettings => ({
      sender_name: get("mail_sender_name", id),
      send_as: get("mail_send_as", id),
      shadow_mode: get("mail_shadow_mode", id) === true,
      direct_reply: get("mail_direct_reply", id) === true,
      sent_copy: get("mail_no_sent_copy", id) !== true,
    }),
    setMailSendAs: (id: string, address?: string) =>
      change("mail_send_as", id, normalizeMailAddress(address) || undefined),
    setMailSenderName(id: string, name = ""): void {
      // Whitespace is collapsed before the cut, so line breaks don't survive and don't count: "
      // Ann\n Lee " becomes "Ann Lee". A blank name clears the entry.
      const line = cutCharacters(name.replace(/\s+/g, " ").trim(), SENDER_NAME_CHARS);
      change("mail_sender_name", id, line || undefined);
    },
    setShadowMode: (id: string, isOn: boolean) => change("mail_shadow_mode", id, isOn || undefined),
    setDirectReply: (id: string, isOn: boolean) => change("mail_direct_reply", id, isOn || undefined),
    // Stored inverted, because copies are filed by default: off writes true, on removes the entry.
    setSentCopy: (id: string, isOn: boolean) => change("mail_no_sent_copy", id, !isOn || undefined),
    mailSendHold: (id: string) => get("mail_send_hold", id),
    setMailSendHold: (id: string, hold?: SenderHold): void => void store("mail_send_hold", id, hold && { ...hold }),
    knownMailSendAs,
    rememberMailSendAs(id: string, address: string): void {
      const alias = normalizeMailAddress(address);
      // The Set keeps the first position of a repeated alias, so the list stays equal and `store`
      // skips the write.
      if (alias) store("mail_send_as_known", id, [...new Set([...knownMailSendAs(id), alias])]);
    },
  };
}
