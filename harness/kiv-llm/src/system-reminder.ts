export const SYSTEM_REMINDER_OPEN = "<system-reminder>";
export const SYSTEM_REMINDER_CLOSE = "</system-reminder>";

/** Text of the system in a place where a model expects the user's. What the text says can't end the envelope. */
export function systemReminder(text: string): string {
  const body = text.replaceAll(SYSTEM_REMINDER_CLOSE, "<\\/system-reminder>");
  return `${SYSTEM_REMINDER_OPEN}\n${body}\n${SYSTEM_REMINDER_CLOSE}`;
}
