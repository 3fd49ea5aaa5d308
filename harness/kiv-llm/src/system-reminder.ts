export const SYSTEM_REMINDER_OPEN = "<system-reminder>";
export const SYSTEM_REMINDER_CLOSE = "</system-reminder>";

/** Text of the system in a place where a model expects the user's. What the text says can't end the envelope. */
export function systemReminder(text: string): string {
  // A model takes the closing tag for one in any case, and with blanks in it.
  const body = text.replace(/<(?=\s*\/\s*system-reminder)/gi, "<\\");
  return `${SYSTEM_REMINDER_OPEN}\n${body}\n${SYSTEM_REMINDER_CLOSE}`;
}
